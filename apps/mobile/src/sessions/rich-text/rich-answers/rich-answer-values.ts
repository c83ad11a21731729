/*
 * Works out what the slots of a rich document hold and what its nodes show, send and assign.
 * richResolvedValues starts from the defaults of the controls, lays the user's choices over them
 * and adds the computed nodes. The resulting map is then handed to the functions for labels,
 * actions and messages, which evaluate expressions against it but do not resolve missing
 * references themselves. Throughout, undefined means that something cannot be computed, and it
 * spreads to whatever needs it.
 */
import { asRecord } from '@/lib/read-record'
import { isComputedKind, isValueControl, RICH_ID, type RichDocumentSnapshot, type RichNode } from './rich-answer-nodes'

export type RichValue = string | boolean | number
/** Values by the name of their slot. A computed value that cannot be computed is there as undefined. */
export type RichValues = ReadonlyMap<string, RichValue | undefined>
/** A literal, `{ref}` or `{op, args}`, as found in a node. */
export type RichExpression = unknown

export interface RichOption {
  label: string
  value: string
}

export interface RichRangeState {
  min: number
  max: number
  step: number
  value: number
}

const MAX_OPERANDS = 32
const MAX_LEVEL = 16
/**
 * Limits how many computed nodes may wait on one another. MAX_LEVEL cannot do this, because each
 * referenced node starts again at level 0.
 */
const MAX_CHAIN = 32
const MAX_TEXT_LENGTH = 65_536
const MAX_SEND_LENGTH = 16_000
export const MAX_RICH_LIST_ENTRIES = 100
const NO_VALUES: RichValues = new Map()

/**
 * NaN and the infinities are refused, so a number that passes here is finite.
 */
export const isRichValue = (value: unknown): value is RichValue =>
  typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)

/** The number that a value reads as, or NaN. */
export function richNumeric(value: unknown): number {
  const number = isRichValue(value) ? Number(value) : Number.NaN
  return Number.isFinite(number) ? number : Number.NaN
}

export function richString(node: RichNode, name: string, fallback = ''): string {
  const value = node.props[name]
  return typeof value === 'string' ? value : fallback
}

export function richNumber(node: RichNode, name: string, fallback: number): number {
  const value = node.props[name]
  return Number.isFinite(value) ? (value as number) : fallback
}

/**
 * Controls with the same bind share one slot; without a bind, the id is the slot.
 */
export const richSlot = (node: RichNode): string => richString(node, 'bind', node.id)

export function richOptions(node: RichNode): RichOption[] {
  const { options } = node.props
  // Cut before filtering, so malformed entries count towards the limit.
  return (Array.isArray(options) ? options.slice(0, MAX_RICH_LIST_ENTRIES) : []).flatMap((entry) => {
    const { label, value } = asRecord(entry) ?? {}
    return typeof label === 'string' && typeof value === 'string' ? [{ label, value }] : []
  })
}

/** What every control holds before anyone touched it. */
export function richDefaults({ nodes }: RichDocumentSnapshot): Map<string, RichValue | undefined> {
  const values = new Map<string, RichValue | undefined>()
  for (const node of nodes.values()) {
    // When several controls share a slot, the default of the last one stands.
    if (isValueControl(node.kind)) values.set(richSlot(node), defaultOf(node))
  }
  return values
}

/**
 * A default of any accepted type is taken as it is, even outside a range's bounds; richRange
 * brings it within them later. Without one, a range starts at its minimum and other controls at
 * false or empty text.
 */
function defaultOf(node: RichNode): RichValue {
  if (isRichValue(node.props.default)) return node.props.default
  if (node.kind === 'check' || node.kind === 'details') return false
  return node.kind === 'range' ? richNumber(node, 'min', 0) : ''
}

/** The values of a document: the defaults, what the user chose, and what is computed from them. */
export function richResolvedValues(document: RichDocumentSnapshot, overrides: RichValues = NO_VALUES): RichValues {
  // The choices come second so that they replace defaults. They may also name a computed node,
  // which then keeps the chosen value and is not evaluated.
  const values = new Map([...richDefaults(document), ...overrides])
  const chain = new Set<string>()
  // Follows references depth first and stores each result, so a node is evaluated once. The chain
  // holds the names being worked out: if 'one' needs 'two' and 'two' needs 'one', the second
  // request for 'one' gets undefined and both end without a value.
  const resolve = (name: string): RichValue | undefined => {
    if (values.has(name)) return values.get(name)
    const node = document.nodes.get(name)
    if (chain.has(name) || chain.size >= MAX_CHAIN || !node || !isComputedKind(node.kind)) return undefined
    chain.add(name)
    const value = richEvaluate(node.props.value ?? node.props.text, values, 0, resolve)
    chain.delete(name)
    // Failures are stored too, so the has check above also spares them a second attempt.
    values.set(name, value)
    return value
  }
  for (const id of document.nodes.keys()) resolve(id)
  return values
}

/** The value of an expression, or undefined when it has none. */
export function richEvaluate(
  expression: RichExpression,
  values: RichValues,
  level = 0,
  resolve?: (slot: string) => RichValue | undefined,
): RichValue | undefined {
  // Literals are returned before the level check, so depth limits operations and references, not
  // the values inside them.
  if (isRichValue(expression)) return expression
  const record = asRecord(expression)
  if (!record || level > MAX_LEVEL) return undefined
  // Asks whether the slot exists, not whether it has a value: a slot stored as undefined has
  // already failed and must not be resolved again.
  if (typeof record.ref === 'string') return values.has(record.ref) ? values.get(record.ref) : resolve?.(record.ref)
  const { op, args } = record
  if (!Array.isArray(args) || args.length > MAX_OPERANDS) return undefined
  const evaluate = (operand: unknown) => richEvaluate(operand, values, level + 1, resolve)
  // Handled apart from the other operations since only the chosen branch is evaluated, so the
  // other may lack a value. The condition follows JavaScript truth: 0, false and empty text choose
  // the last argument, but the text '0' chooses the second.
  if (op === 'if') {
    const condition = args.length === 3 ? evaluate(args[0]) : undefined
    return condition === undefined ? undefined : evaluate(condition ? args[1] : args[2])
  }
  const operands: RichValue[] = []
  for (const operand of args) {
    const value = evaluate(operand)
    if (value === undefined) return undefined
    operands.push(value)
  }
  return operate(op, operands)
}

const BINARY = new Set<unknown>(['eq', 'lt', 'gt', 'sub', 'div'])

function operate(op: unknown, operands: RichValue[]): RichValue | undefined {
  if (op === 'concat') {
    const texts = operands.map(String)
    // Lengths are added up before joining, so a text over the limit is not built.
    return texts.reduce((length, text) => length + text.length, 0) > MAX_TEXT_LENGTH ? undefined : texts.join('')
  }
  if (BINARY.has(op) && operands.length !== 2) return undefined
  // Stands before the blank check so that a field can be compared with empty text. The comparison
  // is strict: 1 and '1' are not equal.
  if (op === 'eq') return operands[0] === operands[1]
  // A blank reads as 0, but nobody who left a field empty meant that.
  if (operands.length === 0 || operands.some(isBlankText)) return undefined
  const numbers = operands.map(richNumeric)
  if (numbers.some(Number.isNaN)) return undefined
  const result = calculate(op, numbers)
  // Rejects overflow and division by zero, where 1 / 0 gives Infinity, as well as the undefined of
  // an unknown operation.
  return typeof result === 'boolean' || Number.isFinite(result) ? result : undefined
}

const isBlankText = (value: unknown) => typeof value === 'string' && !value.trim()

function calculate(op: unknown, numbers: number[]): number | boolean | undefined {
  // The zeros only satisfy the types for the two-operand cases, whose count operate has already
  // checked.
  const [first = 0, second = 0] = numbers
  switch (op) {
    case 'lt':
      return first < second
    case 'gt':
      return first > second
    case 'add':
      return numbers.reduce((sum, number) => sum + number, 0)
    case 'mul':
      return numbers.reduce((product, number) => product * number, 1)
    case 'sub':
      return first - second
    case 'div':
      return first / second
    case 'min':
      return Math.min(...numbers)
    case 'max':
      return Math.max(...numbers)
    default:
      return undefined
  }
}

/**
 * A node with neither value nor text evaluates to empty text, so its label is empty and not the
 * dash for a failed calculation.
 */
export const richValue = (node: RichNode, values: RichValues): RichValue | undefined =>
  richEvaluate(node.props.value ?? node.props.text ?? '', values)

export function richLabel(node: RichNode, values: RichValues): string {
  const value = richValue(node, values)
  return value === undefined ? '—' : richString(node, 'prefix') + String(value) + richString(node, 'suffix')
}

/** Whether the node shows a value that cannot be computed. */
export function richCalculationUnavailable(node: RichNode, values: RichValues): boolean {
  if (isComputedKind(node.kind)) return richValue(node, values) === undefined
  if (node.kind !== 'chart' || !Array.isArray(node.props.data)) return false
  // Looks at every entry, also those past the limit for lists. One that is blank, missing or not
  // numeric is enough.
  return node.props.data.some((entry) => {
    const value = richEvaluate(asRecord(entry)?.value, values)
    return isBlankText(value) || Number.isNaN(richNumeric(value))
  })
}

/** What pressing a button or sending a form assigns: all of it, or nothing when a part cannot be computed. */
export function richAction(node: RichNode, values: RichValues): Map<string, RichValue> {
  const assigned = new Map<string, RichValue>()
  // Invalid names are removed before the limit is applied, so they take no places from valid ones.
  const members = Object.entries(asRecord(node.props.set) ?? {}).filter(([name]) => RICH_ID.test(name))
  for (const [name, expression] of members.slice(0, MAX_RICH_LIST_ENTRIES)) {
    const value = richEvaluate(expression, values)
    // A fresh map discards what was assigned so far, so callers do not see a partial change.
    if (value === undefined) return new Map()
    assigned.set(name, value)
  }
  return assigned
}

/** The message that a button or form sends. */
export function richSendText(node: RichNode, values: RichValues): string | null {
  if (node.kind !== 'button' && node.kind !== 'form') return null
  const text = richEvaluate(node.props.send, values)
  // The length is measured before trimming, so surrounding spaces count. Text that is blank after
  // trimming gives null, like a value that is not text.
  return typeof text === 'string' && text.length <= MAX_SEND_LENGTH ? text.trim() || null : null
}

/**
 * Makes any props usable for a slider. With min 10 and max 10 the maximum becomes 11, a step of 0
 * or less becomes a tiny positive one, and a current value that is no number falls back to the
 * minimum before clamping.
 */
export function richRange(node: RichNode, current: unknown): RichRangeState {
  const min = richNumber(node, 'min', 0)
  const max = Math.max(min + 1, richNumber(node, 'max', 100))
  const value = richNumeric(current)
  return {
    min,
    max,
    step: Math.max(Number.EPSILON, richNumber(node, 'step', 1)),
    value: Math.min(max, Math.max(min, Number.isNaN(value) ? min : value)),
  }
}
