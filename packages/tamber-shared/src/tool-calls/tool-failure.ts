/*
 * Judges from a tool's output text whether the call failed. The descriptor picks the test: output
 * that quotes outside content, such as a file or a web page, is judged by its JSON record, an
 * error tag or its first line, while other output is searched for error words throughout. Both
 * paths share the check for a JSON error record.
 */
import { asRecord, parseJson } from '../read-record.ts'
import type { ToolDescriptor } from './tool-descriptor.ts'

/** A tool's output: what the row itself says, and what the call returned. */
export interface ToolOutput {
  body?: string
  secondaryBody?: string
}

const ERROR_FIELDS = ['error', 'errors', 'exception', 'stderr']

/**
 * Null, a blank text and an empty list hold nothing, so a record with "error": null and "stderr":
 * "" is no failure.
 */
function holdsSomething(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() !== ''
  return Array.isArray(value) ? value.length > 0 : value !== null && value !== undefined
}

/** The JSON record of a failure. */
export function isErrorRecord(text: string): boolean {
  // The look at the first character spares plain text and lists a JSON parse.
  const record = text.trimStart().startsWith('{') ? asRecord(parseJson(text)) : null
  if (!record) return false
  const { ok, success, isError, is_error, status } = record
  // Strict comparison keeps an absent flag from deciding anything.
  if (ok === false || success === false || isError === true || is_error === true) return true
  if (typeof status === 'string' && /^(?:error|failed|failure)$/i.test(status)) return true
  return ERROR_FIELDS.some((field) => holdsSomething(record[field]))
}

/**
 * Exit codes count from a first digit of 1 to 9, so "exit code 0" does not match and "exit code
 * 12" does. The Chinese words stand outside the word boundaries, which do not work between such
 * characters.
 */
const ERROR_WORDS =
  /\b(?:error|failed|failure|exception|traceback|stderr|non-zero|denied|timed out|timeout)\b|exit code [1-9]|错误|失败|异常|拒绝|超时/i
/** The beginnings of a first line that reports a failure; a text that was read may speak of errors further down. */
const FAILED_CONTENT = new RegExp(
  [
    String.raw`error\b`,
    String.raw`mcp error(?:\s+-?\d+)?[:：]`,
    String.raw`request failed\b`,
    String.raw`failed to \S`,
    String.raw`(?:enoent|eacces|permission denied)\b`,
    '错误[:：]',
    '(?:读取|搜索|请求|抓取)失败',
    '无法(?:读取|访问|打开|获取)',
  ]
    .map((start) => `^(?:${start})`)
    .join('|'),
  'i',
)

export function isContentToolFailureLike({ secondaryBody = '' }: ToolOutput): boolean {
  const text = secondaryBody.trim()
  if (text === '') return false
  if (isErrorRecord(text) || text.includes('<tool_use_error>')) return true
  // "Error: no such file" fails here, while a log that mentions an error on its second line does
  // not.
  return FAILED_CONTENT.test((text.split('\n', 1)[0] as string).trim())
}

/**
 * With wordsAllowed false, only a JSON error record in secondaryBody counts, and body is ignored.
 */
export function isToolErrorLike({ body = '', secondaryBody = '' }: ToolOutput, wordsAllowed = true): boolean {
  const output = secondaryBody.trim()
  return isErrorRecord(output) || (wordsAllowed && ERROR_WORDS.test([body, output].filter(Boolean).join('\n')))
}

/** A tool whose output is somebody else's text. */
const returnsContent = (descriptor: ToolDescriptor) =>
  descriptor.kind === 'file'
    ? descriptor.action === 'read'
    : ['search', 'web', 'mcp', 'dynamic'].includes(descriptor.kind)

/**
 * The word "timeout" in a file that was read means nothing, but in a command's output it marks a
 * failure.
 */
export function isFailedToolOutput(descriptor: ToolDescriptor, output: ToolOutput): boolean {
  return returnsContent(descriptor) ? isContentToolFailureLike(output) : isToolErrorLike(output)
}

export function isToolResultFailureLike(descriptor: ToolDescriptor, resultText: string): boolean {
  return isFailedToolOutput(descriptor, { secondaryBody: resultText })
}
