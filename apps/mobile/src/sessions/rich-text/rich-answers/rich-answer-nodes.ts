/*
 * Defines the vocabulary and data shapes of a rich answer's document. One list of kinds yields
 * both the type and the runtime checks, and smaller sets group kinds by how they behave. Nodes lie
 * in a flat map and refer to their children by id, with the top level listed apart.
 */
import type { UnknownRecord } from '@/lib/read-record'

export const RICH_ANSWER_KINDS = [
  'text',
  'markdown',
  'heading',
  'icon',
  'stack',
  'row',
  'grid',
  'group',
  'divider',
  'image',
  'video',
  'audio',
  'code',
  'math',
  'diagram',
  'stat',
  'chart',
  'svg',
  'range',
  'input',
  'check',
  'select',
  'button',
  'form',
  'details',
  'tabs',
] as const
export type RichNodeKind = (typeof RICH_ANSWER_KINDS)[number]

/**
 * Typed as sets of unknown so that raw parsed values can be tested without a cast.
 */
const kinds = (...names: RichNodeKind[]): ReadonlySet<unknown> => new Set(names)
const ALL_KINDS: ReadonlySet<unknown> = new Set(RICH_ANSWER_KINDS)
const CONTAINERS = kinds('stack', 'row', 'grid', 'group', 'form', 'details', 'tabs')
const TEXT_KINDS = kinds('text', 'markdown', 'heading', 'code', 'math', 'diagram')
/**
 * Groups may overlap: tabs and details are containers as well as value controls.
 */
const VALUE_CONTROLS = kinds('input', 'range', 'select', 'check', 'tabs', 'details')
const COMPUTED_KINDS = kinds('stat', 'text', 'heading')
const MEDIA_KINDS = kinds('image', 'video', 'audio')

export const isRichNodeKind = (kind: unknown): kind is RichNodeKind => ALL_KINDS.has(kind)
export const isContainerKind = (kind: unknown): boolean => CONTAINERS.has(kind)
export const isTextKind = (kind: unknown): boolean => TEXT_KINDS.has(kind)
export const isValueControl = (kind: unknown): boolean => VALUE_CONTROLS.has(kind)
export const isComputedKind = (kind: unknown): boolean => COMPUTED_KINDS.has(kind)
export const isMediaKind = (kind: unknown): boolean => MEDIA_KINDS.has(kind)

/** Node ids, and the names of the values that are kept. */
export const RICH_ID = /^[A-Za-z0-9_-]{1,80}$/

/**
 * Children are ids in display order, to be looked up in the snapshot's nodes.
 */
export interface RichNode {
  readonly id: string
  readonly kind: RichNodeKind
  readonly props: UnknownRecord
  readonly children: readonly string[]
}

export interface RichDocumentSnapshot {
  readonly nodes: ReadonlyMap<string, RichNode>
  readonly roots: readonly string[]
  /**
   * Compare this to notice a change instead of comparing nodes.
   */
  readonly revision: number
  /** How much of the input was rejected or never arrived. */
  readonly issues: number
}
