const VERDICT = String.raw`\{[^{}]*"goal_(?:status|setup)"[^{}]*\}`
const FENCED = new RegExp(`\`\`\`(?:jsonc?)?\\s*${VERDICT}\\s*\`\`\`$`, 'i')
const BARE = new RegExp(`${VERDICT}$`, 'i')

/** The text without the machine-readable verdict on a goal that may stand at its end. */
export function stripGoalVerdictBlock<Value>(text: Value): Value {
  if (typeof text !== 'string' || !/goal_status|goal_setup/.test(text)) return text
  const trimmed = text.trimEnd()
  const tail = trimmed.slice(Math.max(0, trimmed.lastIndexOf('{') - TAIL_LENGTH))
  const block = FENCED.exec(tail) ?? BARE.exec(tail)
  return (block ? trimmed.slice(0, trimmed.length - block[0].length).trimEnd() : text) as Value
}

/** Room for the fence before the object. */
const TAIL_LENGTH = 64
