/** Commands that stand for one character. */
const LATEX_SYMBOLS = new Map(
  `alpha α beta β gamma γ delta δ epsilon ε varepsilon ε zeta ζ eta η theta θ vartheta ϑ iota ι kappa κ lambda λ mu μ
  nu ν xi ξ pi π rho ρ sigma σ tau τ upsilon υ phi φ varphi φ chi χ psi ψ omega ω
  Gamma Γ Delta Δ Theta Θ Lambda Λ Xi Ξ Pi Π Sigma Σ Upsilon Υ Phi Φ Psi Ψ Omega Ω
  times × div ÷ cdot · pm ± mp ∓ leq ≤ le ≤ geq ≥ ge ≥ neq ≠ ne ≠ approx ≈ equiv ≡ sim ∼ simeq ≃ propto ∝ ll ≪ gg ≫
  cong ≅ perp ⊥ parallel ∥ angle ∠
  in ∈ notin ∉ subset ⊂ supset ⊃ subseteq ⊆ supseteq ⊇ cup ∪ cap ∩ emptyset ∅ varnothing ∅ setminus ∖ forall ∀ exists ∃
  neg ¬ land ∧ lor ∨ therefore ∴ because ∵
  rightarrow → to → leftarrow ← leftrightarrow ↔ Rightarrow ⇒ implies ⇒ Leftarrow ⇐ Leftrightarrow ⇔ iff ⇔ mapsto ↦
  uparrow ↑ downarrow ↓
  sum ∑ prod ∏ int ∫ iint ∬ iiint ∭ oint ∮ partial ∂ nabla ∇ infty ∞
  degree ° circ ∘ bullet • star ⋆ dagger † ldots … dots … cdots ⋯ vdots ⋮ ddots ⋱ prime ′ hbar ℏ ell ℓ Re ℜ Im ℑ aleph ℵ
  qed ∎`
    .trim()
    .split(/\s+/)
    .flatMap((name, index, all) => (index % 2 === 0 ? [[name, all[index + 1] as string] as const] : [])),
)

/**
 * Pairs the two strings position by position, so a character added to one needs its partner at the
 * same place in the other.
 */
const characters = (from: string, to: string) =>
  new Map(Array.from(to, (character, index) => [from[index] as string, character]))
const SUPERSCRIPT_CHARS = characters('0123456789+-=()nikmtxy', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿⁱᵏᵐᵗˣʸ')
const SUBSCRIPT_CHARS = characters('0123456789+-=()aeijkmnhlopstuvx', '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₐₑᵢⱼₖₘₙₕₗₒₚₛₜᵤᵥₓ')

const LATEX_FONT_COMMANDS = new Set(
  'text mathrm mathbf mathit mathsf mathtt mathcal mathbb mathfrak boldsymbol bm operatorname textbf textit'.split(' '),
)
const LATEX_ACCENT_MARKS = new Map([
  ['dot', '\u0307'],
  ['ddot', '\u0308'],
  ['hat', '\u0302'],
  ['widehat', '\u0302'],
  ['bar', '\u0305'],
  ['overline', '\u0305'],
  ['vec', '\u20d7'],
  ['tilde', '\u0303'],
  ['widetilde', '\u0303'],
])

const MAX_DEPTH = 30
/**
 * Has to name the same characters as the pattern in `withoutBraces`, or an escape would be skipped
 * by the scans and still keep its backslash.
 */
const ESCAPABLE = '{}$%&#_^'

/** A formula as plain text, for places that cannot typeset it. */
export function latexToUnicodeApproximation(latex: string): string {
  // The order matters. Structures are resolved while braces still mark their arguments, and sizing
  // commands go before the symbol step, which would otherwise leave their names as words. Scripts
  // follow once symbols are single characters, and braces go last because they show how far a
  // script reaches.
  let text = replaceLatexStructures(latex)
    .replace(/\\(?:left|right|[bB]igg?[lr]?)(?![A-Za-z])\s*/g, '')
    .replaceAll('\\!', '')
    .replace(/\\(?:[,;: ]|q?quad(?!\w))/g, ' ')
    .replace(/\\([A-Za-z]+)/g, (_, name: string) => LATEX_SYMBOLS.get(name) ?? name)
  text = applyScripts(text, '^', SUPERSCRIPT_CHARS)
  text = applyScripts(text, '_', SUBSCRIPT_CHARS)
  return withoutBraces(text)
    .replace(/[ \t]+/g, ' ')
    .trim()
}

const withoutBraces = (text: string) => text.replace(/\\([{}$%&#_^])|[{}]/g, '$1')

const isEscape = (text: string, at: number) =>
  text[at] === '\\' && at + 1 < text.length && ESCAPABLE.includes(text.charAt(at + 1))

function applyScripts(text: string, marker: string, table: ReadonlyMap<string, string>): string {
  if (!text.includes(marker)) return text
  let result = ''
  for (let at = 0; at < text.length; ) {
    // An escaped pair is copied whole, so the underscore in "a\_b" does not start a subscript.
    if (isEscape(text, at)) {
      result += text.slice(at, at + 2)
      at += 2
    } else if (text[at] !== marker || at + 1 === text.length) result += text[at++]
    else {
      const end = argumentEnd(text, at + 1)
      const argument = withoutBraces(text.slice(at + 1, end))
      const mapped = Array.from(argument, (character) => table.get(character))
      // A script is converted completely or not at all: "x^{ij}" has no raised "j" and becomes
      // "x^(ij)". An empty argument passes the test and adds nothing.
      if (mapped.every((character) => character !== undefined)) result += mapped.join('')
      else result += marker + (argument.length === 1 ? text.slice(at + 1, end) : `(${text.slice(at + 1, end)})`)
      at = end
    }
  }
  return result
}

function argumentEnd(text: string, start: number): number {
  if (text[start] === '\\') return start + (/^\\[A-Za-z]*/.exec(text.slice(start, start + 40))?.[0].length ?? 1)
  if (text[start] !== '{') return start + 1
  // Finds the matching brace; without one the argument runs to the end of the text.
  let depth = 0
  for (let at = start; at < text.length; at++) {
    if (isEscape(text, at)) at++
    else if (text[at] === '{') depth++
    else if (text[at] === '}' && --depth === 0) return at + 1
  }
  return text.length
}

/** Writes fractions, roots, fonts and accents as text. What they give stands in braces, so that a script still takes it whole. */
function replaceLatexStructures(text: string): string {
  return text.includes('\\') ? new StructureReader(text).read(0, text.length, 0) : text
}

/**
 * What a command or an argument turned into, and the position right after its source.
 */
interface Argument {
  text: string
  end: number
}

/**
 * Walks the formula recursively: `read` copies plain text and gives commands to `readCommand`,
 * which gets its operands from `readArgument`, which may call either again.
 */
class StructureReader {
  private readonly text: string
  /**
   * Maps each matched "{" to its "}". Pairing them once in the constructor spares a new scan for
   * every argument, and an unclosed brace has no entry.
   */
  private readonly closers = new Map<number, number>()

  constructor(text: string) {
    this.text = text
    const open: number[] = []
    for (let at = 0; at < text.length; at++) {
      if (isEscape(text, at)) at++
      else if (text[at] === '{') open.push(at)
      else if (text[at] === '}') {
        const start = open.pop()
        if (start !== undefined) this.closers.set(start, at)
      }
    }
  }

  read(start: number, end: number, depth: number): string {
    // Beyond the depth limit the source is copied unread, which bounds the recursion.
    if (depth > MAX_DEPTH) return this.text.slice(start, end)
    let result = ''
    for (let at = start; at < end; ) {
      const next = this.text.indexOf('\\', at)
      if (next < 0 || next >= end) return result + this.text.slice(at, end)
      result += this.text.slice(at, next)
      const command = this.readCommand(next, depth)
      result += command.text
      at = command.end
    }
    return result
  }

  private readCommand(at: number, depth: number): Argument {
    const { text } = this
    const name = /^[A-Za-z]+/.exec(text.slice(at + 1, at + 40))?.[0] ?? ''
    const end = at + 1 + name.length
    // A double backslash becomes a line break. Other pairs without letters stay as they are,
    // because the later steps handle spacing and escapes.
    if (!name)
      return text[at + 1] === '\\' ? { text: '\n', end: at + 2 } : { text: text.slice(at, at + 2), end: at + 2 }
    const plain = { text: text.slice(at, end), end }
    if (name === 'begin' || name === 'end') return { text: ' ', end: this.readArgument(end, depth)?.end ?? end }
    if (/^[dt]?frac$/.test(name)) {
      const over = this.readArgument(end, depth)
      const under = over && this.readArgument(over.end, depth)
      // For "\frac{a+1}{\sqrt{2}}" the parts are "a+1" and "{√2}". Both need brackets, which gives
      // "(a+1)/(√2)" once the braces are gone.
      return under ? { text: `{${grouped(over.text)}/${grouped(under.text)}}`, end: under.end } : plain
    }
    if (name === 'sqrt') {
      // The index of a root becomes a superscript on an empty group: "\sqrt[3]{x}" gives
      // "{{}^{3}√x}" and in the end "³√x".
      const index = /^\s*\[([^\][{}]{1,20})\]/.exec(text.slice(end, end + 40))
      const root = this.readArgument(end + (index?.[0].length ?? 0), depth)
      return root ? { text: `{${index ? `{}^{${index[1]}}` : ''}√${grouped(root.text)}}`, end: root.end } : plain
    }
    const accent = LATEX_ACCENT_MARKS.get(name)
    if (!accent && !LATEX_FONT_COMMANDS.has(name)) return plain
    const argument = this.readArgument(end, depth)
    if (!argument) return plain
    // The braces also keep names apart: "\alpha\mathrm{d}x" becomes "\alpha{d}x", where bare text
    // would make the symbol step read one command named "alphadx".
    return { text: `{${accent ? accented(argument.text, accent) : argument.text}}`, end: argument.end }
  }

  private readArgument(from: number, depth: number): Argument | null {
    const { text } = this
    let at = from
    while (/\s/.test(text.charAt(at))) at++
    // No argument is left at the end of the text or of the enclosing group, and the caller then
    // leaves its command as plain text.
    if (at >= text.length || text[at] === '}') return null
    if (text[at] === '{') {
      // An unclosed brace gives null, so "\frac{a" keeps its command and ends up as "fraca".
      const close = this.closers.get(at)
      return close === undefined ? null : { text: this.read(at + 1, close, depth + 1), end: close + 1 }
    }
    // Counts as a level too, since a chain such as "\sqrt\sqrt\sqrt" nests without any braces.
    if (text[at] === '\\') return depth < MAX_DEPTH ? this.readCommand(at, depth + 1) : null
    // Reads a whole code point, so that a surrogate pair is not split.
    const character = String.fromCodePoint(text.codePointAt(at) as number)
    return { text: character, end: at + character.length }
  }
}

/** A part of a fraction needs brackets unless it is one word or number. */
const grouped = (text: string) => (/^\{*\\?[\p{L}\p{N}.]+\}*$/u.test(text) ? text : `(${text})`)

/**
 * A leading command is not a symbol yet, and marks between its letters would break its name. The
 * mark goes behind it and then follows the symbol.
 */
const accented = (text: string, mark: string) =>
  text.startsWith('\\') ? text + mark : text.replace(/[\p{L}\p{N}]/gu, (character) => character + mark)
