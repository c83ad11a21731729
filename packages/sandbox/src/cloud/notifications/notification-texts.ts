/**
 * Holds the words of task notifications and group messages in each supported language and picks
 * them by language and preview setting. Both text functions share one lookup with an English
 * fallback. Without a preview they give a fixed title and a general sentence, so no name or
 * content shows.
 */
const CATEGORIES = ['session-done', 'session-error', 'session-needs-reply'] as const
type Category = (typeof CATEGORIES)[number]
type Texts = Record<Category | 'hidden' | 'message', string>

const texts = (done: string, failed: string, waits: string, hidden: string, message: string): Texts => ({
  'session-done': done,
  'session-error': failed,
  'session-needs-reply': waits,
  hidden,
  message,
})

const TEXTS: Record<string, Texts> = {
  en: texts('Finished', 'Failed', 'Waits for you', 'A task has news', 'New message'),
  de: texts('Fertig', 'Fehlgeschlagen', 'Wartet auf dich', 'Neues von einer Aufgabe', 'Neue Nachricht'),
  es: texts('Terminada', 'Ha fallado', 'Te espera', 'Una tarea tiene novedades', 'Mensaje nuevo'),
  fr: texts('Terminée', 'Échec', 'Vous attend', 'Du nouveau pour une tâche', 'Nouveau message'),
  ja: texts('完了しました', '失敗しました', 'あなたを待っています', 'タスクに新しい動きがあります', '新しいメッセージ'),
  ko: texts('완료됨', '실패함', '답을 기다리는 중', '작업에 새 소식이 있습니다', '새 메시지'),
  pt: texts('Concluída', 'Falhou', 'Está à sua espera', 'Há novidades numa tarefa', 'Nova mensagem'),
  zh: texts('已完成', '失败', '等你处理', '有任务有新进展', '新消息'),
  'zh-TW': texts('已完成', '失敗', '等你處理', '有任務有新進展', '新訊息'),
}

/**
 * Compares with the list rather than with the keys of a language entry, because 'hidden' and
 * 'message' are keys there too but not categories.
 */
export const isNotificationCategory = (value: string): value is Category => CATEGORIES.some((one) => one === value)

/**
 * Exact tag first, then the part before the hyphen, then English: 'pt-BR' gives 'pt', 'it' gives
 * 'en'. Keys are matched case-sensitively.
 */
const textsIn = (language: string): Texts =>
  TEXTS[language] ?? TEXTS[language.split('-')[0] ?? ''] ?? (TEXTS.en as Texts)

/** What stands in a notification. Who wants no preview reads only that there is something. */
export function notificationTexts(title: string, category: string, language: string, hasPreview: boolean) {
  const known = textsIn(language)
  // The cast relies on the caller having checked the category; an unknown one would leave the body
  // undefined.
  return hasPreview ? { title, body: known[category as Category] } : { title: 'Zephyn', body: known.hidden }
}

/** A picture or a card has no words of its own. */
export function groupMessageTexts(group: string, author: string, text: string, language: string, hasPreview: boolean) {
  const { message } = textsIn(language)
  // An empty text is replaced by the general words, as in 'Ana: New message'.
  return hasPreview ? { title: group, body: `${author}: ${text || message}` } : { title: 'Zephyn', body: message }
}
