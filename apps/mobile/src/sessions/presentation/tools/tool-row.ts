/*
 * Works out what the row of a tool call shows: label, detail, failure and status. The message is
 * first read into a descriptor, whose intent may be overridden, and the text and the failure check
 * then both work from that one descriptor. No state is kept between calls.
 */
import type { MessageRow } from 'tamber-shared/records'
import type { CommandIntent } from 'tamber-shared/tool-calls/shell/command-intent'
import { describeToolUse, type ToolDescriptor } from 'tamber-shared/tool-calls/tool-descriptor'
import { isFailedToolOutput } from 'tamber-shared/tool-calls/tool-failure'
import { asRecord } from '@/lib/read-record'
import { formatToolRowText } from './tool-row-text'
import type { ToolRowWording } from './tool-row-wording'

/** A message of a tool call, as far as its row reads it. */
export interface ToolRow {
  source: MessageRow
  label?: string
  body?: string
  secondaryBody?: string
  toolSettled?: boolean
}
export interface ToolRowOptions {
  isSessionStreaming?: boolean
  /** Replaces what a command is for, where one call stands for several steps. */
  intentOverride?: CommandIntent
  statusOverride?: 'running' | 'done'
  wording?: ToolRowWording
}
export interface ToolRowPresentation {
  hasError: boolean
  label: string
  detail?: string
  status: 'running' | 'done'
}

export function describeToolRow({ source, label = '' }: ToolRow): ToolDescriptor {
  const content = asRecord(source.content)
  const names = [source.toolName, content?.toolName, content?.name]
  // The row's own name comes before those in its content, and blank or non-string names are passed
  // over. If none is left, the label serves as the name.
  const name = names.find((candidate) => typeof candidate === 'string' && candidate.trim() !== '') as string | undefined
  // A `toolInput` key on the row wins even when its value is null or undefined; the content's
  // input is read only where the key is absent.
  return describeToolUse(name?.trim() ?? label, Object.hasOwn(source, 'toolInput') ? source.toolInput : content?.input)
}

/**
 * Only an explicit `false` counts as unsettled, so a row that says nothing about it is done.
 */
export const isToolRunning = ({ toolSettled }: ToolRow, isSessionStreaming = false) =>
  toolSettled === false && isSessionStreaming

export function summarizeToolRowPresentation(row: ToolRow, options: ToolRowOptions = {}): ToolRowPresentation {
  const { intentOverride, statusOverride, isSessionStreaming, wording } = options
  const described = describeToolRow(row)
  // The override applies to commands only; other kinds ignore it.
  const descriptor =
    described.kind === 'command' && intentOverride ? { ...described, intent: intentOverride } : described
  // An undefined `wording` lets the formatter's own default take over.
  const { label, detail } = formatToolRowText(descriptor, wording)
  return {
    hasError: isFailedToolOutput(descriptor, row),
    label: label || row.label || 'tool',
    ...(detail && { detail }),
    status: statusOverride ?? (isToolRunning(row, isSessionStreaming) ? 'running' : 'done'),
  }
}
