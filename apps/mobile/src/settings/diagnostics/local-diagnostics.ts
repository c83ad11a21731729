/*
 * Records the app's log while the user wants it, and keeps the user's choice. While recording is
 * on, a log sink turns each entry into a line for the debug files and, where it matters to
 * support, into an event; both wait in memory until a flush. The flush appends the lines to the
 * files and stores choice and events under one key. Hydration has to come first, as it brings back
 * the stored choice and events; the functions that change, read or export the record wait for it.
 */
import { addLogSink, type LogEntry, log } from '@/lib/log'
import { asRecord, parseJson, readFlag } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { createStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'
import { files } from '@/platform/files/files'
import { shareFile } from '@/platform/files/share-sheet'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { appendMobileDebugFile, clearMobileDebugFiles, copyMobileDebugFiles, DIAGNOSTICS_KEPT_MS } from './debug-files'
import {
  type DiagnosticEvent,
  MAX_DIAGNOSTIC_EVENTS,
  projectDiagnostic,
  restoreDiagnosticEvents,
  serializeMobileDebugRecord,
} from './debug-record'
import { DIAGNOSTICS_KEY } from './diagnostics-record'

/**
 * In characters. A longer text counts as damaged, which switches recording off; 400 events of 500
 * characters come to about 200,000.
 */
const MAX_STORED_LENGTH = 256_000
/**
 * Half of what one debug file holds, so a full batch still fits with the line about lost records.
 */
const MAX_PENDING_BYTES = 512 * 1024

/** Whether the app's log is recorded now. */
export const recording = createStore(false)
export const diagnosticsEnabled = recording.get

/**
 * Separate from the queue of the debug files: a flush waits for that one from inside this one, and
 * nothing there waits for a flush.
 */
const inOrder = createSerialQueue()
let events: DiagnosticEvent[] = []
/** Null while the user never chose. */
let choice: boolean | null = null
/**
 * The choice as storage last had it, to fall back on when a write fails.
 */
let writtenChoice: boolean | null = null
let hydration: Promise<void> | null = null
let isDirty = false
let pending: string[] = []
let pendingBytes = 0
let dropped = 0
let removeSink: (() => void) | null = null
let isExporting = false

function follow(isOn: boolean): void {
  // Adds the sink once, however often it is called; a second one would record every entry twice.
  if (isOn) removeSink ??= addLogSink(take)
  else {
    removeSink?.()
    removeSink = null
  }
  recording.set(isOn)
}

function take(entry: LogEntry): void {
  recordDiagnostic(entry)
  const line = serializeMobileDebugRecord(entry)
  const size = new TextEncoder().encode(line).length
  // The new line is given up, not an older one, and only counted. A shorter one may still fit
  // afterwards.
  if (pendingBytes + size > MAX_PENDING_BYTES) dropped += 1
  else {
    pending.push(line)
    pendingBytes += size
  }
}

export function recordDiagnostic(entry: LogEntry): void {
  const event = recording.get() ? projectDiagnostic(entry) : null
  if (!event) return
  // slice(-399) and the new event make 400 at most; the oldest goes first.
  events = [...events.slice(1 - MAX_DIAGNOSTIC_EVENTS), event]
  isDirty = true
}

const isRecent = ({ at }: DiagnosticEvent) => at <= Date.now() && at >= Date.now() - DIAGNOSTICS_KEPT_MS

/** Reads the choice and the events, once for the life of the app. */
export function hydrateDiagnostics(): Promise<void> {
  hydration ??= readStored().then(() => {
    writtenChoice = choice
    follow(choice === true)
  })
  return hydration
}

async function readStored(): Promise<void> {
  const text = await keyValueStore.getItem(DIAGNOSTICS_KEY).catch(() => '')
  // Nothing stored yet: the choice stays null, which is not the same as a no.
  if (text === null) return
  const stored = text.length <= MAX_STORED_LENGTH ? asRecord(parseJson(text)) : null
  const isReadable = stored && (stored.enabled === undefined || typeof stored.enabled === 'boolean')
  choice = isReadable ? readFlag(stored.enabled) : false
  if (!isReadable) return
  events = restoreDiagnosticEvents(stored.events).filter(isRecent)
  isDirty = Array.isArray(stored.events) && stored.events.length !== events.length
}

/** Writes down what has come together since the last time. */
export function flushDiagnostics(): Promise<void> {
  return inOrder(async () => {
    // Before hydration a write would replace the stored events with the empty list in memory.
    if (!hydration) return
    await hydration
    const recent = events.filter(isRecent)
    if (recent.length !== events.length) isDirty = true
    events = recent
    if (!isDirty && pending.length === 0 && dropped === 0) return

    const batch = pending.join('') + (dropped > 0 ? lostRecords(dropped) : '')
    const lines = pending.length + (dropped > 0 ? 1 : 0)
    const chosen = choice
    // Emptied before the first write, so that entries logged meanwhile go into the next batch and
    // are not wiped afterwards.
    forgetPending()
    isDirty = false
    try {
      const isAppended = await appendMobileDebugFile(batch).then(
        () => true,
        () => false,
      )
      // A batch that failed is not tried again; the next flush writes a line about the loss
      // instead.
      if (!isAppended) dropped += lines
      await keyValueStore.setItem(DIAGNOSTICS_KEY, JSON.stringify({ enabled: chosen ?? undefined, events }))
      writtenChoice = chosen
      // Thrown only now, so that choice and events are stored even when the files fail.
      if (!isAppended) throw new Error('The debug records were not written')
    } catch (error) {
      isDirty = true
      throw error
    }
  })
}

function forgetPending(): void {
  pending = []
  pendingBytes = 0
  dropped = 0
}

const lostRecords = (count: number) =>
  serializeMobileDebugRecord({
    at: Date.now(),
    level: 'warn',
    area: 'performance',
    message: 'debug records lost (buffer or storage)',
    data: { dropped: count },
  })

/** A choice that can't be stored is not taken: it would be gone after a restart, without a word. */
export async function setDiagnosticsEnabled(enabled: boolean): Promise<void> {
  await hydrateDiagnostics()
  // Switching off takes effect before the flush, switching on only after the choice is stored.
  if (!enabled) follow(false)
  choice = enabled
  isDirty = true
  try {
    await flushDiagnostics()
  } finally {
    choice = writtenChoice
    follow(choice === true)
  }
  // Comes after the sink has been added, so it opens the new recording.
  if (enabled) log('info', 'lifecycle', 'debug recording enabled', { appState: appState.get() })
}

export async function clearDiagnostics(): Promise<void> {
  await hydrateDiagnostics()
  events = []
  forgetPending()
  // The empty list has to be written too, or the old events would return after a restart. The
  // choice itself stays.
  isDirty = true
  await clearMobileDebugFiles()
  await flushDiagnostics()
}

export async function diagnosticSnapshot(): Promise<DiagnosticEvent[]> {
  await hydrateDiagnostics()
  return restoreDiagnosticEvents(structuredCopy(events)).filter(isRecent)
}
/**
 * Callers get their own copy and can't change the events that are still being kept.
 */
const structuredCopy = (value: unknown): unknown => JSON.parse(JSON.stringify(value))

/** Hands all records to another app as one file, which goes with the account at the latest: mail reads it late. */
export async function exportDiagnostics(): Promise<void> {
  if (isExporting) return
  isExporting = true
  try {
    await hydrateDiagnostics()
    await flushDiagnostics()
    const { newSharedPath } = await import('@/files/transfers/share-copy')
    const path = newSharedPath(`zephyn-mobile-debug-${Date.now()}.ndjson`)
    try {
      await copyMobileDebugFiles(path)
      await shareFile(path, { mimeType: 'text/plain' })
    } catch (error) {
      // Covers a failed share as well as a half-written copy.
      await files.remove(path).catch(() => undefined)
      throw error
    }
  } finally {
    isExporting = false
  }
}
