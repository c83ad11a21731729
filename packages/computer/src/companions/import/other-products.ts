/*
 * Holds two fixed companions and hands them to the import as a list. Basil brings the varied
 * cases: entries that exclude each other, one that is not selected at first, and two that fail in
 * the first round because `needs` names them. Clover brings sheer number, for previews and
 * selections that have to travel in pieces.
 */
import type {
  CompanionImportCategory,
  CompanionImportEntry,
  CompanionImportSource,
} from 'tamber-shared/companion-import'

/** A companion that lives in another product on this computer. */
export interface OtherCompanion {
  source: CompanionImportSource
  name: string
  about: string
  entries: CompanionImportEntry[]
  /** What does not come over at the first try, by entry: why. */
  needs: Record<string, string>
}

/**
 * `more` is spread last and can therefore override the defaults, as `soul-old` does with
 * `selected: false`.
 */
const entry = (
  category: CompanionImportCategory,
  id: string,
  name: string,
  more: Partial<CompanionImportEntry> = {},
): CompanionImportEntry => ({ id, name, category, selected: true, ...more })

/** A kitchen helper with something of everything. */
const basil: OtherCompanion = {
  source: { id: 'hermes-basil', name: 'Basil', kind: 'hermes' },
  name: 'Basil',
  about: 'Cooks what the garden gives',
  entries: [
    entry('personality', 'soul', 'Warm and brief', { exclusiveWith: ['soul-old'] }),
    entry('personality', 'soul-old', 'Its first manner', { selected: false, exclusiveWith: ['soul'] }),
    ...['Ada likes it sour', 'No nuts, ever'].map((name, at) => entry('memory', `fact-${at}`, name)),
    ...Array.from({ length: 192 }, (_, at) => entry('memory', `dish-${at + 1}`, `Dish ${at + 1}`)),
    entry('skills', 'preserve', 'Preserve vegetables'),
    entry('bots', 'chat-bot', 'Kitchen chat'),
    entry('connections', 'shop', 'Grocery account'),
    entry('automations', 'menu', 'Menu on Sunday evening'),
  ],
  needs: { shop: 'NATIVE_AUTH_REFRESH_REQUIRED', menu: 'AUTOMATION_MODEL_NEEDS_MAPPING' },
}

/**
 * With its one `soul` entry Clover comes to 20,000 entries.
 */
const LEAVES = 19_999

/** More memories than fit into one answer. */
const clover = (): OtherCompanion => ({
  source: { id: 'openclaw-clover', name: 'Clover', kind: 'openclaw' },
  name: 'Clover',
  about: 'Remembers every leaf',
  entries: [
    entry('personality', 'soul', 'Patient'),
    ...Array.from({ length: LEAVES }, (_, at) => entry('memory', `leaf-${at + 1}`, `Leaf ${at + 1}`)),
  ],
  needs: {},
})

/**
 * Basil is one shared object, while Clover with its long list is built anew at each call; the
 * import calls this once and keeps the result.
 */
export const otherCompanions = (): OtherCompanion[] => [basil, clover()]
