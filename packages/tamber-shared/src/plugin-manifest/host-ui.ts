/*
 * Checks what a plugin declares for the computer's app and derives from it the list of things a
 * user approves. parseWispHostUi is strict: one bad entry refuses the whole section.
 * parseStoredWispHostUi tries that first, then parses again without the settings and
 * later-position contributions that fail on their own. Contributions and commands point at views
 * of the same section and at tool names handed in by the caller, so parseWispMcpApps and
 * getPluginHostUi collect those names beforehand. hostUiApprovalSubjects and
 * matchesWispHostUiAttachment do not repeat the checks; they read the declared values and skip
 * shapes they cannot use.
 */
import { asRecord, matches, readFitting, readNumber, readOneOf, readText, type UnknownRecord } from '../read-record.ts'
import { PLUGIN_APPEARANCE_FIELDS } from './appearance.ts'
import { isSafeWispRelativePath } from './package-paths.ts'
import { getPluginToolUi, isUiName, parseWispUi, plainRecord, uiSurroundings } from './tool-ui.ts'

/** Where the computer's app has places for plugins. */
export const HOST_UI_POSITIONS = [
  ...[
    'composer.toolbar',
    'session.header',
    'statusbar',
    'message.actions',
    'message.menu',
    'turn.footer',
    'message.body',
  ],
  ...[
    'tool.body',
    'sidebar.navigation',
    'session.menu',
    'settings.section',
    'composer.completion',
    'composer.attachment',
  ],
  ...['sidebar.section', 'window.titlebar'],
]
/** Came later: an older plugin may have misunderstood them, which costs it that place alone. */
const LATER_POSITIONS = HOST_UI_POSITIONS.slice(-7)
/**
 * A capabilities list with other names still passes parseWispHostUi; this list decides which of
 * them become approval subjects.
 */
export const HOST_UI_CAPABILITIES = ['context', 'draft', 'appearance', 'visibility']
/**
 * The cast only satisfies the type of includes, which compares strictly, so a value that is not a
 * string yields false.
 */
export const isHostUiPosition = (text: unknown): boolean => HOST_UI_POSITIONS.includes(text as string)
export const isHostUiCapability = (text: unknown): boolean => HOST_UI_CAPABILITIES.includes(text as string)

/** Only buttons stand there. */
const BUTTONS_ONLY = [
  ...['message.menu', 'session.menu', 'sidebar.navigation', 'settings.section', 'composer.completion'],
  ...['composer.attachment', 'sidebar.section', 'window.titlebar'],
]
/**
 * Being in this list limits an entry to the kind 'button' and bars it from choosing a
 * presentation.
 */
const BODIES = ['message.body', 'tool.body']
/**
 * An entry here must name a view. As isAction allows one target, that also rules out a tool.
 */
const VIEWS_ONLY = [...BODIES, 'settings.section', 'sidebar.section']
/**
 * The reverse of VIEWS_ONLY: these must name a tool and therefore cannot open a view.
 */
const TOOLS_ONLY = ['composer.completion', 'composer.attachment']

/**
 * The fallback turns a refused text into a blank one, so wrong type and mere spaces fail the same
 * test.
 */
const isTitle = (value: unknown) => (readText(value, 200) ?? '').trim() !== ''
/**
 * An empty list fails, so a caller that permits one has to test for it first. Repeats show in the
 * set: ['a', 'a'] has length 2 but size 1.
 */
const isNameList = (value: unknown, fits: (name: string) => boolean = () => true): value is string[] =>
  Array.isArray(value) &&
  value.length > 0 &&
  new Set(value).size === value.length &&
  value.every((name) => (readText(name, 256) ?? '') !== '' && fits(name))
/**
 * Only undefined counts as missing; null is handed to the test like other values.
 */
const isOptional = (value: unknown, fits: (value: unknown) => boolean) => value === undefined || fits(value)

/** A missing list, or one whose entries fit and have names of their own. */
function isListOf(value: unknown, fits: (entry: UnknownRecord) => boolean): boolean {
  if (value === undefined) return true
  if (!Array.isArray(value)) return false
  // Ids met so far. The walk goes in order and stops at the first failure, so of two entries with
  // one id it is the second that fails.
  const ids = new Set<unknown>()
  return value.every((one) => {
    const entry = plainRecord(one)
    const isNew = entry !== null && isUiName(entry.id) && !ids.has(entry.id)
    // A value that is no record adds undefined here, without effect, because the same step returns
    // false and ends the walk.
    ids.add(entry?.id)
    return isNew && fits(entry)
  })
}
/**
 * Entries that are no plain records drop out. Where that must count as an error, the caller
 * compares lengths, as areChoices and isSetting do.
 */
const entriesOf = (value: unknown): UnknownRecord[] => readFitting(value, plainRecord)

/**
 * What an action may point at; anything outside these two is refused by isAction.
 */
interface Surroundings {
  views: readonly UnknownRecord[]
  tools: ReadonlySet<string>
}
/**
 * Exactly one target is allowed. { view: 'a', tool: 'b' } and an entry with neither fail the
 * inequality, and { view: 'a' } alone still fails unless a declared view has the id 'a'.
 */
function isAction({ view, tool, arguments: given }: UnknownRecord, { views, tools }: Surroundings): boolean {
  const opens = view !== undefined && typeof view === 'string' && views.some(({ id }) => id === view)
  const calls = tool !== undefined && typeof tool === 'string' && tools.has(tool)
  return (
    (view === undefined) !== (tool === undefined) &&
    (opens || calls) &&
    isOptional(given, (value) => plainRecord(value) !== null)
  )
}

/**
 * One of the two lists is enough, but a list that is present may not be empty, because isNameList
 * refuses that.
 */
function isAccepting(value: unknown): boolean {
  const accept = plainRecord(value)
  // The empty record keeps the destructuring from throwing when the value is no record; the null
  // test below then refuses it.
  const { extensions, mimeTypes } = accept ?? {}
  // Lower case with a leading dot: '.tar.gz' fits, 'pdf' and '.PDF' do not.
  // matchesWispHostUiAttachment lowers the file name to suit.
  const isExtension = (name: string) => /^\.[a-z0-9][a-z0-9._+-]{0,31}$/.test(name)
  const isType = (name: string) => /^(?:\*\/\*|[a-z0-9!#$&^_.+-]+\/(?:\*|[a-z0-9!#$&^_.+-]+))$/.test(name)
  return (
    accept !== null &&
    (extensions !== undefined || mimeTypes !== undefined) &&
    isOptional(extensions, (names) => isNameList(names, isExtension)) &&
    isOptional(mimeTypes, (names) => isNameList(names, isType))
  )
}
/**
 * Values must differ because a choice is identified by its value; labels may repeat.
 */
const areChoices = (value: unknown): boolean => {
  const options = entriesOf(value)
  const isWhole = Array.isArray(value) && options.length === value.length && options.length > 0
  const values = options.map((option) => option.value)
  return (
    isWhole &&
    new Set(values).size === values.length &&
    options.every(({ label, value: own }) => isTitle(label) && readText(own, 256) !== null)
  )
}
/**
 * An empty record passes, as each list is optional.
 */
function isMatch(value: unknown): boolean {
  const match = plainRecord(value)
  const isRole = (name: string) => name === 'user' || name === 'assistant'
  return (
    match !== null &&
    isOptional(match.roles, (roles) => isNameList(roles, isRole)) &&
    isOptional(match.tools, (names) => isNameList(names)) &&
    isOptional(match.plugins, (names) => isNameList(names))
  )
}

/**
 * The position is tested by its shape, not against HOST_UI_POSITIONS, so an unknown place does not
 * cost the plugin its section. Such an entry is left out of the approval subjects instead.
 */
function isContribution(entry: UnknownRecord, around: Surroundings): boolean {
  const { position, icon, kind = 'button', view, tool, presentation, options, match, accept, trigger } = entry
  if (!isTitle(entry.title) || !matches(/^[a-z][a-z0-9_.-]{0,63}$/, position) || !isOptional(icon, isUiName))
    return false
  if (readOneOf(kind, ['button', 'select', 'status']) === null) return false
  // A status entry has no target at all, while a button or select needs exactly one.
  if (kind === 'status' ? view !== undefined || tool !== undefined : !isAction(entry, around)) return false
  const isFixed = BUTTONS_ONLY.includes(position) || BODIES.includes(position)
  if (isFixed && kind !== 'button') return false
  if (VIEWS_ONLY.includes(position) && view === undefined) return false
  if (TOOLS_ONLY.includes(position) && tool === undefined) return false
  // A view that leaves out its scope gives undefined here and passes the next test; an explicit
  // 'task' is what settings.section refuses.
  const scope = around.views.find(({ id }) => id === view)?.scope
  if (position === 'settings.section' && scope === 'task') return false
  if (position === 'composer.completion' && trigger !== '/' && trigger !== '@') return false
  if (position === 'composer.attachment' && !isAccepting(accept)) return false
  // A view button in 'statusbar' may ask for 'popover'; one in 'message.menu' may not, because its
  // place is fixed.
  const mayChoosePlace = kind === 'button' && view !== undefined && !isFixed
  if (presentation !== undefined && !(mayChoosePlace && readOneOf(presentation, ['sidebar', 'popover']))) return false
  // Options belong to a select and are required there; on another kind their mere presence refuses
  // the entry.
  return (kind === 'select' ? areChoices(options) : options === undefined) && isOptional(match, isMatch)
}

/** The value fits what the setting takes. */
export function isWispHostUiSettingValue(setting: UnknownRecord, value: unknown): boolean {
  const { type, min, max, maxLength, options } = setting
  if (typeof value !== type) return false
  // A limit that cannot be read is passed as undefined rather than null, so it counts as an
  // omitted argument.
  if (type === 'number' && readNumber(value, readNumber(min) ?? undefined, readNumber(max) ?? undefined) === null)
    return false
  // Without a maxLength the cap is 32768, the same upper end that isSetting permits for a declared
  // one.
  if (type === 'string' && String(value).length > (readNumber(maxLength) ?? 32_768)) return false
  // Strict comparison: a choice of 1 does not admit '1'.
  return options === undefined || entriesOf(options).some((option) => option.value === value)
}
function isSetting(setting: UnknownRecord): boolean {
  const { type, title, description, min, max, maxLength, options } = setting
  // A min or max on a boolean or string setting refuses the setting instead of being ignored.
  const isLimit = (value: unknown) => value === undefined || (type === 'number' && readNumber(value) !== null)
  const isLength = (value: unknown) =>
    type === 'string' && Number.isInteger(value) && readNumber(value, 0, 32_768) !== null
  if (!isTitle(title) || readOneOf(type, ['boolean', 'string', 'number']) === null) return false
  if (!isOptional(description, (text) => readText(text, 2_000) !== null) || !isLimit(min) || !isLimit(max)) return false
  // Equal limits pass and leave a single number.
  if (typeof min === 'number' && typeof max === 'number' && min > max) return false
  if (!isOptional(maxLength, isLength)) return false
  const choices = entriesOf(options)
  // Each choice is measured with the options taken out, so type, range and length decide. With
  // them left in, the membership test would merely find the choice itself.
  const areSound =
    options === undefined ||
    (Array.isArray(options) &&
      choices.length === options.length &&
      choices.length > 0 &&
      new Set(choices.map(({ value }) => value)).size === choices.length &&
      choices.every(
        ({ label, value }) => isTitle(label) && isWispHostUiSettingValue({ ...setting, options: undefined }, value),
      ))
  // This makes a default compulsory: a missing one has the type 'undefined', which is none of the
  // three allowed.
  return areSound && isWispHostUiSettingValue(setting, setting.default)
}
function isAppearance(value: unknown): boolean {
  const appearance = plainRecord(value)
  const { fields, resources } = appearance ?? {}
  const isResource = ({ kind, path }: UnknownRecord) =>
    readOneOf(kind, ['font', 'image', 'video']) !== null &&
    readText(path, 1_024) !== null &&
    isSafeWispRelativePath(path)
  // Unknown field names pass here and are filtered out for approval. Resources that are no array
  // slip past the length test but are refused by isListOf, unless they are undefined.
  return (
    isNameList(fields) &&
    fields.length <= 32 &&
    (!Array.isArray(resources) || resources.length <= 64) &&
    isListOf(resources, isResource)
  )
}

/** What a plugin adds to the app of its computer: the section itself, or null. */
export function parseWispHostUi(
  value: unknown,
  resourceUris: ReadonlySet<string>,
  toolNames: ReadonlySet<string>,
): UnknownRecord | null {
  const host = plainRecord(value)
  if (!host) return null
  const isView = ({ title, resourceUri, scope }: UnknownRecord) =>
    isTitle(title) &&
    resourceUris.has(resourceUri as string) &&
    isOptional(scope, (name) => name === 'global' || name === 'task')
  const around = { views: entriesOf(host.views), tools: toolNames }
  const isCommand = (command: UnknownRecord) =>
    isTitle(command.title) &&
    isAction(command, around) &&
    isOptional(command.shortcut, (keys) => (readText(keys, 128) ?? '').trim() !== '')
  // Views are tested first, so contributions and commands are judged against views already known
  // to be sound. The separate test for empty capabilities is needed because isNameList refuses an
  // empty list.
  const isSound =
    isListOf(host.views, isView) &&
    isListOf(host.contributions, (entry) => isContribution(entry, around)) &&
    isListOf(host.settings, isSetting) &&
    isListOf(host.commands, isCommand) &&
    isOptional(host.capabilities, (names) => (Array.isArray(names) && names.length === 0) || isNameList(names)) &&
    isOptional(host.appearance, isAppearance)
  return isSound ? host : null
}

/** The same for a plugin that is installed already: what a later rule refuses is left out where the rest can do without. */
export function parseStoredWispHostUi(
  value: unknown,
  resourceUris: ReadonlySet<string>,
  toolNames: ReadonlySet<string>,
): UnknownRecord | null {
  const whole = parseWispHostUi(value, resourceUris, toolNames)
  const host = plainRecord(value)
  if (whole || !host) return whole
  const { settings, contributions, ...rest } = host
  // Runs the strict parse on a section holding just this part, so the rules are not written down
  // twice.
  const isAlone = (part: UnknownRecord) => parseWispHostUi(part, resourceUris, toolNames) !== null
  // Keeps a repeated id from sinking the whole section in isListOf. Of three settings with id 'a',
  // the first broken and the others sound, the second stays and the third goes.
  const kept = new Set<unknown>()
  const isKept = (setting: unknown) => {
    const id = plainRecord(setting)?.id
    if (kept.has(id) || !isAlone({ settings: [setting] })) return false
    kept.add(id)
    return true
  }
  // An entry for an older position stays even when broken, and the final parse then refuses
  // everything. A later one is tried together with the views it may need. Later means the last
  // seven of HOST_UI_POSITIONS, from 'sidebar.navigation' on, so the order of that list matters.
  const stays = (entry: unknown) =>
    !LATER_POSITIONS.includes(plainRecord(entry)?.position as string) ||
    isAlone({ views: host.views, contributions: [entry] })
  // Settings that are no array vanish here, whereas contributions that are no array are passed on
  // and refused.
  return parseWispHostUi(
    {
      ...rest,
      ...(contributions !== undefined && {
        contributions: Array.isArray(contributions) ? contributions.filter(stays) : contributions,
      }),
      ...(Array.isArray(settings) && { settings: settings.filter(isKept) }),
    },
    resourceUris,
    toolNames,
  )
}

/**
 * Without a ui the set is empty, and a host section that declares a view is then refused.
 */
const urisOf = (ui: { resources: { uri: string }[] } | null | undefined) => new Set(ui?.resources.map(({ uri }) => uri))
const namesOf = (tools: readonly { name: string }[]) => new Set(tools.map(({ name }) => name))

/** Both kinds of pages that a plugin has: the section itself, or null. */
export function parseWispMcpApps(
  value: unknown,
  tools: readonly { name: string }[],
  hosts: readonly string[],
  isSafePath: (path: unknown) => boolean = isSafeWispRelativePath,
): UnknownRecord | null {
  const section = plainRecord(value)
  // Undefined means that no ui was declared, null that a declared one was refused; null alone ends
  // the check.
  const ui = section?.ui === undefined ? undefined : parseWispUi(section.ui, tools, hosts, isSafePath)
  if (!section || ui === null) return null
  return section.host === undefined || parseWispHostUi(section.host, urisOf(ui), namesOf(tools)) ? section : null
}

/**
 * Takes the forgiving path for stored sections, and reports a refused section as undefined, like a
 * missing one.
 */
export function getPluginHostUi(manifest: unknown): UnknownRecord | undefined {
  const around = uiSurroundings(manifest)
  if (!around) return undefined
  const uris = urisOf(getPluginToolUi(manifest))
  return parseStoredWispHostUi(around.mcpApps.host, uris, namesOf(around.tools)) ?? undefined
}

export function matchesWispHostUiAttachment(value: unknown, file: { name: string; mimeType?: string }): boolean {
  const accept = plainRecord(value)
  const name = file.name.toLowerCase()
  const type = (file.mimeType ?? '').toLowerCase().split(';', 1)[0]?.trim() ?? ''
  const list = (names: unknown) => (Array.isArray(names) ? names.map(String) : [])
  return (
    accept !== null &&
    (list(accept.extensions).some((extension) => name.endsWith(extension)) ||
      list(accept.mimeTypes).some(
        (wanted) =>
          wanted === '*/*' || wanted === type || (wanted.endsWith('/*') && type.startsWith(wanted.slice(0, -1))),
      ))
  )
}

/**
 * The key joins kind and id, as in 'view:main'; the detail is plain text, so two subjects can be
 * compared as strings.
 */
export interface ApprovalSubject {
  key: string
  detail: string
}
/**
 * Copies before sorting, because sort works in place and would reorder the manifest's own list.
 */
const sorted = (names: unknown) => (Array.isArray(names) ? [...names].sort() : undefined)
/**
 * Labels are left out, so rewording a choice does not change the detail.
 */
const valuesOf = (options: unknown) =>
  options === undefined ? undefined : entriesOf(options).map(({ value }) => value)

/** What the user is asked to approve of it, in a form that stays the same as long as it means the same. */
export function hostUiApprovalSubjects(host: UnknownRecord): ApprovalSubject[] {
  // JSON.stringify skips undefined members and keeps the order in which the others were written,
  // so rearranging the literals below would change the detail of unaltered plugins.
  const subject = (kind: string, id: unknown, detail: object | string) => ({
    key: `${kind}:${String(id)}`,
    detail: typeof detail === 'string' ? detail : JSON.stringify(detail),
  })
  // Title and icon are absent, so changing them leaves the detail as it was. An explicit 'button'
  // reads like a missing kind, and 'sidebar' like a missing presentation.
  const contribution = (entry: UnknownRecord) => {
    const { position, kind = 'button', view, tool, arguments: given, presentation, trigger, options } = entry
    const match = plainRecord(entry.match)
    const accept = position === 'composer.attachment' ? plainRecord(entry.accept) : null
    return subject('contribution', entry.id, {
      ...{ position, kind, view, tool, arguments: given },
      match: match
        ? { roles: sorted(match.roles), tools: sorted(match.tools), plugins: sorted(match.plugins) }
        : undefined,
      presentation: presentation === 'popover' ? presentation : undefined,
      trigger: position === 'composer.completion' ? trigger : undefined,
      accept: accept ? { extensions: sorted(accept.extensions), mimeTypes: sorted(accept.mimeTypes) } : undefined,
      options: valuesOf(options),
    })
  }
  const capabilities = Array.isArray(host.capabilities) ? host.capabilities.filter(isHostUiCapability) : []
  const appearance = asRecord(host.appearance)
  // An appearance section names its own fields; without one, the bare 'appearance' capability
  // stands for the whole list.
  const wanted = appearance ? appearance.fields : capabilities.includes('appearance') ? PLUGIN_APPEARANCE_FIELDS : []
  const fields = (Array.isArray(wanted) ? wanted : []).filter((field) => PLUGIN_APPEARANCE_FIELDS.includes(field))
  return [
    ...entriesOf(host.views).map(({ id, resourceUri, scope = 'global' }) =>
      subject('view', id, { resource: resourceUri, scope }),
    ),
    ...entriesOf(host.contributions)
      .filter(({ position }) => isHostUiPosition(position))
      .map(contribution),
    ...entriesOf(host.commands).map(({ id, view, tool, arguments: given, shortcut }) =>
      subject('command', id, { view, tool, arguments: given, shortcut }),
    ),
    ...entriesOf(host.settings).map(({ id, type, min, max, maxLength, options }) =>
      subject('setting', id, { type, min, max, maxLength, options: valuesOf(options) }),
    ),
    ...capabilities.map((name) => subject('capability', name, name)),
    ...fields.map((field) => subject('appearance', field, field)),
    ...entriesOf(appearance?.resources).map(({ id, kind, path }) => subject('appearance-resource', id, { kind, path })),
  ]
}
