/*
 * Turns an untyped reply about delegated work into two lists for one companion: kept files grouped
 * by piece of work, and a flat list of the newest deliverables. Both pass through delegationsOf,
 * which picks the companion's entries, and keptPaths, which filters their files, so a malformed
 * entry is left out without losing the others.
 */
import { asRecord, readFitting, readMoment, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { isBotDeliverableFile } from './deliverable-files'

/** What one delegated piece of work has changed. */
interface CompanionArtifactRow {
  id: string
  title: string
  /** The task that did the work, when it is known. */
  childSessionId: string | null
  files: string[]
}
interface CompanionGlanceOutput {
  key: string
  name: string
  childSessionId: string
  taskTitle: string
  at: number
}

const MAX_DELEGATIONS = 200
const MAX_ARTIFACTS = 200
const MAX_OUTPUTS = 30
const MAX_ID = 160
/** An absolute path, or one that climbs out of its folder. */
const OUTSIDE = /^[\\/]|^[a-z]:|(^|[\\/])\.\.([\\/]|$)/i

/**
 * The cut comes before the filter, so entries of other bots count towards the 200 as well.
 */
function delegationsOf(reply: unknown, botId: string): UnknownRecord[] {
  const answer = asRecord(reply)
  if (answer?.ok !== true || !Array.isArray(answer.delegations)) return []
  return readFitting(answer.delegations.slice(0, MAX_DELEGATIONS), asRecord).filter(
    ({ requestingBotId }) => requestingBotId === botId,
  )
}

/**
 * Keeps a file whose path stays within its folder and whose status is one of three; a deleted one
 * drops out. a/plan.pdf passes, ../x.pdf and C:x.pdf don't.
 */
function keptPaths({ artifacts }: UnknownRecord): string[] {
  return readFitting(Array.isArray(artifacts) ? artifacts.slice(0, MAX_ARTIFACTS) : [], (value) => {
    const artifact = asRecord(value)
    const path = readName(artifact?.path, 1_024)
    return path && !OUTSIDE.test(path) && ['added', 'modified', 'renamed'].includes(String(artifact?.status))
      ? path
      : null
  })
}

/** The files that a companion had others make, by the work that made them. */
export function companionArtifactRows(reply: unknown, botId: string): CompanionArtifactRow[] {
  return delegationsOf(reply, botId).flatMap((delegation) => {
    const id = readText(delegation.id, MAX_ID)
    const files = keptPaths(delegation)
    if (id === null || files.length === 0) return []
    const title = readText(delegation.title, 2_000) ?? ''
    return [{ id, title, childSessionId: readText(delegation.childSessionId, MAX_ID), files }]
  })
}

/** The latest results worth showing to people. */
export function companionGlanceOutputs(reply: unknown, botId: string): CompanionGlanceOutput[] {
  return delegationsOf(reply, botId)
    .flatMap((delegation) => {
      const childSessionId = readName(delegation.childSessionId, MAX_ID)
      // An output needs finished work and a task to open, whereas a row above may have a null
      // childSessionId.
      if (delegation.status !== 'completed' || !childSessionId) return []
      // Work without any readable time gets 0 and sorts behind dated work.
      const at = readMoment(delegation.completedAt) ?? readMoment(delegation.updatedAt) ?? 0
      const taskTitle = readText(delegation.title, 2_000) ?? ''
      return keptPaths(delegation).flatMap((path) => {
        // Splits at both kinds of slash; a path that ends in one has an empty last part, so the
        // whole path serves as the name.
        const name = path.split(/[\\/]/).at(-1) || path
        // Two pieces of work may have changed the same path, so the path alone would not be a
        // unique key.
        const key = `${String(delegation.id)}:${path}`
        return isBotDeliverableFile({ path, name }) ? [{ key, name, childSessionId, taskTitle, at }] : []
      })
    })
    .sort((a, b) => b.at - a.at)
    .slice(0, MAX_OUTPUTS)
}
