/*
 * Recognises a request that an agent forwarded and lays it out for reading, with the quoted texts
 * decoded. Each label set is tried in turn, and a text that fits none in full is returned
 * unchanged. The labels must match to the letter, because they are compared as plain prefixes.
 */
import { parseJson } from '@/lib/read-record'

interface ForwardedLabels {
  source: string
  words: string
  supplement: string
  taskSource: string
  taskId: string
}
const labels = (source: string, words: string, supplement: string, taskSource: string, taskId: string) =>
  ({ source: `[${source}] `, words, supplement, taskSource: `[${taskSource}] `, taskId }) satisfies ForwardedLabels

/**
 * Sets may share a label: English and French both begin with `[Source] `, so the words label tells
 * them apart. Two sets differ just in the case of `Agent`.
 */
const LABEL_SETS: readonly ForwardedLabels[] = [
  labels('Source', 'User’s original words:', 'Agent supplement:', 'Task source', 'Task ID:'),
  labels('来源', '用户原话：', 'Agent补充：', '任务来源', '任务 ID：'),
  labels('来源', '用户原话：', 'agent补充：', '任务来源', '任务 ID：'),
  labels('來源', '使用者原話：', 'Agent補充：', '任務來源', '任務 ID：'),
  labels('出典', 'ユーザーの原文：', 'Agent の補足：', 'タスクの出典', 'タスク ID：'),
  labels('출처', '사용자 원문:', 'Agent 보충:', '작업 출처', '작업 ID:'),
  labels(
    'Fuente',
    'Palabras originales del usuario:',
    'Suplemento del Agent:',
    'Origen de la tarea',
    'ID de la tarea:',
  ),
  labels(
    'Source',
    "Mots d'origine de l'utilisateur :",
    "Complément de l'Agent :",
    'Source de la tâche',
    'ID de la tâche :',
  ),
  labels('Quelle', 'Ursprünglicher Wortlaut des Nutzers:', 'Agent-Ergänzung:', 'Aufgabenquelle', 'Aufgaben-ID:'),
  labels('Origem', 'Palavras originais do utilizador:', 'Suplemento do Agent:', 'Origem da tarefa', 'ID da tarefa:'),
  labels('Origem', 'Palavras originais do usuário:', 'Complemento do Agent:', 'Origem da tarefa', 'ID da tarefa:'),
]

/** Only what the sender's own encoder writes; anything else is a text that merely looks alike. */
function decodeText(json: string): string | null {
  const text = parseJson(json)
  // Encoding again must give the same characters, so `"Hi"` passes but the same with a space
  // before it does not.
  return typeof text === 'string' && JSON.stringify(text) === json ? text : null
}

/** A request that an agent passed on, with the user's words and its own supplement set apart. */
export function forwardedRequestDisplayText(text: string): string {
  if (!text.startsWith('[')) return text
  const lines = text.split('\n')
  // Three lines are source, words and supplement; a task puts four more before them. Line breaks
  // inside the quoted texts are escaped, so they do not add to the count.
  if (lines.length !== 3 && lines.length !== 7) return text
  for (const { source, words, supplement, taskSource, taskId } of LABEL_SETS) {
    const [first = '', second, third = '', fourth] = lines
    const isTask = first.startsWith(taskSource) && second === '' && third.startsWith(`${taskId} `) && fourth === ''
    // Seven lines without a valid task header keep an empty header, which leaves four lines over
    // and rejects the set below.
    const header = lines.length === 7 && isTask ? lines.slice(0, 4) : []
    const [sourceLine = '', wordsLine = '', supplementLine = '', ...others] = lines.slice(header.length)
    if (others.length > 0 || !sourceLine.startsWith(source)) continue
    if (!wordsLine.startsWith(words) || !supplementLine.startsWith(supplement)) continue
    const said = decodeText(wordsLine.slice(words.length))
    const added = decodeText(supplementLine.slice(supplement.length))
    if (said === null || added === null) continue
    return [...header, sourceLine, '', words, '', said, '', supplement, '', added].join('\n')
  }
  return text
}
