import type { OpenRecord } from 'tamber-shared/records'

/** What a tool says; `structured` is for programs and pages, `text` for everybody else. */
export interface ToolAnswer {
  text: string
  structured?: OpenRecord
}
export interface PageRequest {
  path: string
  method: string
  body?: unknown
}

/** What the program of a plugin answers to its computer. Everything travels as JSON between two processes. */
export interface PluginProgram {
  /** `cardId` is free for something that stays in the conversation. */
  tool?(name: string, input: OpenRecord, cardId: string | null): ToolAnswer | Promise<ToolAnswer>
  /** What stands on a card; null for one that it doesn't know. */
  card?(cardId: string): OpenRecord[] | null
  /** A button or a form of a card. `pageId` names the page on which the user can be asked something. */
  act?(cardId: string, actionId: string, input: OpenRecord, pageId: string): unknown
  /** What the user typed while the plugin was set up. False: it doesn't fit. */
  accept?(name: string, value: unknown): boolean
  /** A page of the plugin wants something. */
  request?(request: PageRequest, pageId: string): unknown
  post?(channel: string, data: unknown, pageId: string): void
}

/** Asked of whoever has the page open. */
export type PageQuestion =
  | { kind: 'confirm'; title: string; body: string; confirmText?: string; cancelText?: string; danger?: boolean }
  | { kind: 'directory'; wispName: string; purpose?: string }
  | { kind: 'model-picker' }
  | { kind: 'intent'; intent: OpenRecord }

/** What the computer does for a plugin's program. */
export interface PluginComputer {
  /** Stays over restarts of the program and of the computer. */
  kept<Value>(name: string, fallback: Value): Value
  keep(name: string, value: unknown): void
  /** The program has something to finish: the computer starts it again together with itself. */
  setAtWork(isAtWork: boolean): void
  cardChanged(cardId: string): void
  /** To all its pages that are open. */
  send(channel: string, data: unknown): void
  notify(text: string): void
  /** There is news that nobody has seen on the plugin's page. */
  markUnread(): void
  /** False or null when the user declines or leaves. */
  ask(pageId: string, question: PageQuestion): Promise<unknown>
  /** In the folder of the computer's user. */
  writeFile(path: string, text: string): Promise<void>
  /** An address under which phones find the picture. */
  keepPicture(base64: string, extension: string): Promise<string>
}

export type BeginPlugin = (computer: PluginComputer) => PluginProgram
