/**
 * Supplies the title and body of a task notification in the reader's language. The table is built
 * once at load, with one entry per language, and a lookup falls back to English when the language
 * is unknown. With a preview the body follows from the category; without one the caller's title
 * and the category are both dropped.
 */
type Category = 'session-done' | 'session-error' | 'session-needs-reply'
type Texts = Record<Category | 'hidden', string>

const texts = (done: string, failed: string, waits: string, hidden: string): Texts => ({
  'session-done': done,
  'session-error': failed,
  'session-needs-reply': waits,
  hidden,
})

const TEXTS: Record<string, Texts> = {
  en: texts('Finished', 'Failed', 'Waits for you', 'A task has news'),
  de: texts('Fertig', 'Fehlgeschlagen', 'Wartet auf dich', 'Neues von einer Aufgabe'),
  es: texts('Terminada', 'Ha fallado', 'Te espera', 'Una tarea tiene novedades'),
  fr: texts('Terminée', 'Échec', 'Vous attend', 'Du nouveau pour une tâche'),
  ja: texts('完了しました', '失敗しました', 'あなたを待っています', 'タスクに新しい動きがあります'),
  ko: texts('완료됨', '실패함', '답을 기다리는 중', '작업에 새 소식이 있습니다'),
  pt: texts('Concluída', 'Falhou', 'Está à sua espera', 'Há novidades numa tarefa'),
  zh: texts('已完成', '失败', '等你处理', '有任务有新进展'),
  'zh-TW': texts('已完成', '失敗', '等你處理', '有任務有新進展'),
}

export const isNotificationCategory = (value: string): value is Category => value in (TEXTS.en as Texts)

/** What stands in a notification. Who wants no preview reads only that there is something. */
export function notificationTexts(title: string, category: string, language: string, hasPreview: boolean) {
  // Tries the exact tag, then the part before the first hyphen, then English: 'zh-TW' has its own
  // entry, 'de-AT' ends at 'de', 'it' at 'en'.
  const known = TEXTS[language] ?? TEXTS[language.split('-')[0] ?? ''] ?? (TEXTS.en as Texts)
  return hasPreview ? { title, body: known[category as Category] } : { title: 'Zephyn', body: known.hidden }
}
