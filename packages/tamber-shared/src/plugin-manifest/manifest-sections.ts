/*
 * Checks single sections of a plugin manifest and throws a ManifestFault, by way of need, at the
 * first rule that does not hold. Apart from checkNode, which can only refuse, the check functions
 * return a record with the accepted sections, or an empty one if nothing was declared. They share
 * one CheckedManifest and do not change it, so they can run in any order. Several compare a
 * section with the slots, and some look into sections that another function checks. The slots and
 * declared paths are taken as given, so the caller has to settle them first.
 */
import { asRecord, matches, readFitting, readText, type UnknownRecord } from '../read-record.ts'
import {
  parseWispModelsNeeds,
  parseWispRoutineEvents,
  parseWispSystemPromptFragments,
  WISP_LOCALES,
} from './content-records.ts'
import { isValidWispNetworkHostPattern } from './host-patterns.ts'
import {
  isWispManifestReservedRecordKey,
  need,
  needRecord,
  quoted,
  unknownDeclarationFields,
} from './manifest-fault.ts'
import { isSafeWispRelativePath, isSameOrBelow, pathsConflict } from './package-paths.ts'

/** A manifest on its way through the checks. */
export interface CheckedManifest {
  /**
   * Holds values as the author wrote them. A check may look up a section here that has not been
   * checked yet, which is why the small helpers below tolerate wrong shapes.
   */
  raw: UnknownRecord
  slots: readonly unknown[]
  /**
   * Needed for routineEvents, and for systemPrompt to be read at all.
   */
  isV3: boolean
  /** In small letters, apart from locales, skills and manuals. */
  declaredPaths: readonly string[]
  /**
   * Lets an unusable systemPrompt be dropped instead of refused; the checks here use it for
   * nothing else.
   */
  lenient: boolean
}

/**
 * Serves action names as well as event names: 1 to 64 characters, starting with a small letter.
 */
const CAPABILITY = /^[a-z][a-z0-9-]{0,63}$/
/**
 * 'foo-bar' fits, '-foo' and 'foo--bar' do not. The pattern sets no length, so LIMITS.name is
 * tested beside it.
 */
const ITEM_NAME = /^[a-z0-9]+(?:-[a-z0-9]+)*$/
/**
 * The name and manualDescription limits count characters, the others count entries.
 */
const LIMITS = {
  name: 64,
  previewHosts: 32,
  skills: 32,
  manuals: 32,
  manualDescription: 1_024,
  groups: 16,
  alternatives: 8,
}
/** Pages of the computer itself, which no host pattern can name. */
const LOCAL_PREVIEW_HOSTS = ['localhost', '127.0.0.1', '[::1]']
/** Hooks that hold an event back until the plugin has answered. */
const INTERCEPTING_HOOKS = ['will-start-task', 'will-send-message', 'will-use-tool']
/**
 * Sources of credentials that the user does not enter, so checkSetup refuses to ask for them.
 */
const HOST_DERIVED = ['login-email', 'gh-cli', 'oidc-token']
/**
 * Members under these names must be lists of actions; unknown members travel along unread.
 */
const ZEPHYN_CATEGORIES = ['image', 'video', 'media', 'text', 'embed', 'search']

/**
 * Whatever is no array counts as empty, so one test for an empty list also catches missing and
 * mistyped values.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const itemsOf = (section: unknown): UnknownRecord[] => readFitting(asRecord(section)?.items, asRecord)
/**
 * In small letters to match the folded paths they are compared with. An unreadable dir becomes an
 * empty list, which flatMap removes; its own check reports it.
 */
const dirsOf = (section: unknown) => itemsOf(section).flatMap(({ dir }) => readText(dir)?.toLowerCase() ?? [])
const keysOf = (section: unknown): UnknownRecord[] => readFitting(section, asRecord)

export function checkLocales({ raw, declaredPaths }: CheckedManifest): UnknownRecord {
  if (raw.locales === undefined) return {}
  const locales = needRecord(raw.locales, 'locales 必须是语言到 locale JSON 路径的对象')
  // The first unsupported key is kept rather than a mere yes or no, so that the message can name
  // it.
  const odd = Object.keys(locales).find((key) => !WISP_LOCALES.includes(key as 'en'))
  need(odd === undefined, `locales 含宿主不支持的语言 ${quoted(odd)}(可用:${WISP_LOCALES.join(' / ')})`)
  need(Object.hasOwn(locales, 'en'), 'locales 必须提供 en，作为所有不支持语言的固定回退')
  // Skill folders are kept apart because they are compared by isSameOrBelow, while manual folders
  // join the declared paths under pathsConflict.
  const skills = dirsOf(raw.skill)
  const taken = [...declaredPaths, ...dirsOf(raw.manual)]
  const accepted: string[] = []
  const found: UnknownRecord = {}
  // Goes through the supported languages instead of the author's keys, so the result has a fixed
  // order.
  for (const locale of WISP_LOCALES) {
    const path = locales[locale]
    if (path === undefined) continue
    const isFile = isSafeWispRelativePath(path) && /\.json$/i.test(path)
    need(isFile, `locales.${locale} 必须是安装目录内以 .json 结尾的安全相对路径`)
    // On a file system that ignores case, 'En.json' and 'en.json' are the same file, so
    // comparisons use small letters. The result keeps the author's spelling.
    const folded = path.toLowerCase()
    const isFree =
      !taken.some((other) => pathsConflict(folded, other)) && !skills.some((dir) => isSameOrBelow(dir, folded))
    need(isFree, `locales.${locale} 路径 ${quoted(path)} 与插件其他声明文件大小写折叠后冲突`)
    // Tested ahead of the general conflict so that a plain repeat gets a reason of its own.
    need(!accepted.includes(folded), `locales 含重复路径 ${quoted(path)}`)
    need(
      !accepted.some((other) => pathsConflict(folded, other)),
      `locales.${locale} 路径 ${quoted(path)} 与其他 locale 文件存在祖先路径冲突`,
    )
    accepted.push(folded)
    found[locale] = path
  }
  return { locales: found }
}

/** Lists of names, each once. */
function checkNames(
  value: unknown,
  reasons: { list: string; entry: (entry: unknown) => string; twice: (entry: unknown) => string },
) {
  const names = listOf(value)
  need(names.length > 0, reasons.list)
  // indexOf finds the first occurrence: in ['a', 'b', 'a'] the entry at 2 gets 0 and fails as a
  // repeat. Both reasons are built before need looks at its condition, so the two functions run
  // for good names too and must cope with odd values.
  for (const [at, name] of names.entries()) {
    need(matches(CAPABILITY, name), reasons.entry(name))
    need(names.indexOf(name) === at, reasons.twice(name))
  }
  return names
}

export function checkZephyn({ raw, slots }: CheckedManifest): UnknownRecord {
  if (raw.zephyn === undefined) return {}
  const detail = needRecord(raw.zephyn, 'zephyn 能力详单必须是对象(如 { "image": ["generate"] })')
  need(slots.includes('zephyn'), '声明了 zephyn 能力详单但 slots 未包含 "zephyn"')
  // Starts from the unknown members; the known ones are added below once they have passed.
  const checked = unknownDeclarationFields(detail, [...ZEPHYN_CATEGORIES, 'oneshotModel'])
  for (const category of Object.keys(detail).filter((key) => ZEPHYN_CATEGORIES.includes(key)))
    checked[category] = checkNames(detail[category], {
      list: `zephyn.${category} 必须是非空数组`,
      entry: (entry) => `zephyn.${category} 动作必须是合法的能力标识: ${quoted(entry)}`,
      twice: (entry) => `zephyn.${category} 含重复动作 ${quoted(entry)}`,
    })
  // The model is not in the record yet, so { oneshotModel: 'x' } alone is refused here, while a
  // single unknown member is enough to pass.
  need(Object.keys(checked).length > 0, 'zephyn 能力详单不能是空对象')
  const { oneshotModel } = detail
  if (oneshotModel !== undefined) {
    // A text of mere spaces is trimmed to nothing and refused; otherwise the trimmed form is what
    // gets stored.
    const model = readText(oneshotModel, 128)?.trim()
    need(model, 'zephyn.oneshotModel 必须是 1–128 字符的目录模型 id(如 "codex/gpt-5.5")')
    need(
      listOf(checked.text).includes('oneshot'),
      'zephyn.oneshotModel 必须与 text 含 "oneshot" 成对声明(它是快问快答的偏好模型)',
    )
    checked.oneshotModel = model
  }
  // Holds by itself when 'web' is not declared; with it, both the slot and the tools section must
  // be there.
  const isBacked = !listOf(checked.search).includes('web') || (slots.includes('tool') && raw.tools !== undefined)
  need(isBacked, 'zephyn.search.web 只允许由真实 tool-call 触发，必须同时声明 "tool" 槽和 tools')
  return { zephyn: checked }
}

export function checkEvents({ raw, slots, isV3, lenient }: CheckedManifest): UnknownRecord {
  need(raw.routineEvents === undefined || isV3, 'routineEvents requires schemaVersion 3')
  // Two kinds of nothing: undefined if the section is not declared, null if the parser refused it.
  // The tests against null let the first pass, and models works the same way.
  const routineEvents = raw.routineEvents === undefined ? undefined : parseWispRoutineEvents(raw.routineEvents)
  need(routineEvents !== null, 'Invalid routineEvents declaration')
  const models = raw.models === undefined ? undefined : parseWispModelsNeeds(raw.models)
  need(models !== null, 'models must be { "types": [...] } with unique type names')
  // Below version 3 this stays undefined, so a declared systemPrompt fails the next test unless
  // the check is lenient. In that case it is missing from the result.
  const systemPrompt = isV3 ? parseWispSystemPromptFragments(raw.systemPrompt) : undefined
  need(
    raw.systemPrompt === undefined || systemPrompt || lenient,
    'systemPrompt 必须是 v3 静态片段数组，含唯一 id、text、整数 order、scope: selected-task',
  )
  let subscribe: UnknownRecord | undefined
  if (raw.subscribe !== undefined) {
    const detail = needRecord(raw.subscribe, 'subscribe 订阅详单必须是对象(如 { "topics": ["turn"] })')
    need(slots.includes('subscribe'), '声明了 subscribe 订阅详单但 slots 未包含 "subscribe"')
    subscribe = unknownDeclarationFields(detail, ['topics', 'hooks'])
    // Keys that are not declared are skipped, since checkNames would refuse them as empty lists.
    // Topics or hooks alone are therefore enough.
    for (const key of ['topics', 'hooks'].filter((name) => detail[name] !== undefined))
      subscribe[key] = checkNames(detail[key], {
        list: `subscribe.${key} 必须是非空数组`,
        entry: (entry) => `subscribe.${key} 必须包含合法的事件标识: ${quoted(entry)}`,
        twice: (entry) => `subscribe.${key} 含重复项 ${quoted(entry)}`,
      })
    need(Object.keys(subscribe).length > 0, 'subscribe 订阅详单不能是空对象')
    // Hooks of ['will-use-tool'] demand launch 'resident'; hooks outside the intercepting list do
    // not.
    const holdsBack = listOf(subscribe.hooks).some((hook) => INTERCEPTING_HOOKS.includes(hook as string))
    need(
      !holdsBack || raw.launch === 'resident',
      '声明了 subscribe.hooks(拦截钩子)必须同时声明 launch: "resident"——拦截要求常驻在场,否则每条消息都要等冷启动',
    )
  }
  // Since will-start-task is itself an intercepting hook, a route model ends up needing launch
  // 'resident' as well.
  const isHeard = !models?.types.includes('route') || listOf(subscribe?.hooks).includes('will-start-task')
  need(isHeard, 'A route model needs subscribe.hooks to include will-start-task')
  // Spreading undefined adds no key, so a section that was not declared does not appear in the
  // result.
  return {
    ...(routineEvents && { routineEvents }),
    ...(models && { models }),
    ...(systemPrompt && { systemPrompt }),
    ...(subscribe && { subscribe }),
  }
}

const AGENT_FLAGS = [
  'background',
  'errand',
  'tasks',
  'hiddenTasks',
  'targets',
  'delegation',
  'schedule',
  'observe',
  'companions',
]
/**
 * One of these must be true. The remaining flags, hiddenTasks, targets and delegation, are not
 * listed because they require tasks anyway.
 */
const AGENT_TIERS = ['background', 'errand', 'schedule', 'tasks', 'observe', 'companions']
/** Their authors were told in Chinese before the others came. */
const CHINESE_FLAGS = ['background', 'errand', 'schedule']

export function checkAgent({ raw, slots }: CheckedManifest): UnknownRecord {
  if (raw.agent === undefined) return {}
  const agent = needRecord(raw.agent, 'agent 能力详单必须是对象(如 { "background": true })')
  need(slots.includes('agent'), '声明了 agent 能力详单但 slots 未包含 "agent"')
  const { tasks, targets } = agent
  for (const flag of AGENT_FLAGS) {
    const value = agent[flag]
    if (value === undefined) continue
    need(
      typeof value === 'boolean',
      `agent.${flag} ${CHINESE_FLAGS.includes(flag) ? '必须是布尔值' : 'must be boolean'}`,
    )
    // False is a legal value but counts like a missing flag: it triggers no dependency and is left
    // out of the result.
    if (!value) continue
    if (flag === 'hiddenTasks' || flag === 'targets')
      need(tasks === true, `agent.${flag}: true 需要同时声明 agent.tasks: true`)
    if (flag === 'delegation')
      need(tasks === true && targets === true, 'agent.delegation requires agent.tasks and agent.targets')
  }
  // An unknown member satisfies the next rule on its own: { foo: 1 } passes, { background: false }
  // does not.
  const extra = unknownDeclarationFields(agent, AGENT_FLAGS)
  need(
    AGENT_TIERS.some((tier) => agent[tier] === true) || Object.keys(extra).length > 0,
    'agent 能力详单只有 background: true / errand: true / schedule: true / tasks: true / observe: true / companions: true 六项加档;仅需用户点击触发时请省略 agent 字段',
  )
  // Sets the order of keys in the result, whatever order the author used. It differs from
  // AGENT_FLAGS in placing hiddenTasks after delegation.
  const order = [
    'background',
    'errand',
    'tasks',
    'targets',
    'delegation',
    'hiddenTasks',
    'schedule',
    'observe',
    'companions',
  ]
  const granted = order.filter((flag) => agent[flag] === true)
  return { agent: { ...extra, ...Object.fromEntries(granted.map((flag) => [flag, true])) } }
}

export function checkNode({ raw, slots }: CheckedManifest): void {
  // Works in one direction: the slot demands the section, but a section without the slot is not
  // refused here.
  need(!slots.includes('node') || raw.node !== undefined, 'slots 声明了 "node" 但缺少 node 工作进程详单')
  need(!slots.includes('live-screen') || raw.node !== undefined, 'liveScreen: true 需要同时声明 node 工作进程')
  const network = asRecord(raw.network)
  const secrets = keysOf(network?.secrets).map(({ key }) => key)
  const connections = keysOf(network?.connections).map(({ key }) => key)
  // Bindings share their names with network secrets and connections, so each binding is held
  // against both lists.
  for (const { key } of keysOf(asRecord(raw.node)?.secretBindings)) {
    need(!secrets.includes(key), `network.secrets 的 key ${quoted(key)} 与 node.secretBindings 撞名`)
    need(
      !connections.includes(key),
      `network.connections[].key ${quoted(key)} 与 node.secretBindings 的 key 撞名(两者共用命名空间)`,
    )
  }
}

export function checkPreview({ raw, slots }: CheckedManifest): UnknownRecord {
  // Slot and section demand each other; having neither is fine and yields nothing.
  if (raw.preview === undefined) {
    need(!slots.includes('preview'), 'slots 声明了 "preview" 但缺少 preview 详单(hosts 域名白名单必填)')
    return {}
  }
  const preview = needRecord(raw.preview, 'preview 详单必须是对象(如 { "hosts": ["*.example.com"] })')
  need(slots.includes('preview'), '声明了 preview 详单但 slots 未包含 "preview"')
  const hosts = listOf(preview.hosts)
  need(hosts.length > 0, 'preview.hosts 必须是非空数组(可打开预览的域名白名单)')
  need(hosts.length <= LIMITS.previewHosts, `preview.hosts 最多 ${LIMITS.previewHosts} 条`)
  for (const [at, host] of hosts.entries()) {
    const isHost = isValidWispNetworkHostPattern(host) || LOCAL_PREVIEW_HOSTS.includes(host as string)
    need(isHost, `preview.hosts 含不合法域名模式 ${quoted(host)}`)
    need(hosts.indexOf(host) === at, `preview.hosts 含重复域名 ${quoted(host)}`)
  }
  return { preview: { ...unknownDeclarationFields(preview, ['hosts']), hosts } }
}

/** Folders that come with the package, each with a name and a line about it. */
function checkItems(
  section: UnknownRecord,
  kind: 'skill' | 'manual',
  most: number,
  descriptionMax: number,
  taken: readonly string[],
) {
  const items = listOf(section.items)
  need(items.length > 0, `${kind}.items 必须是非空数组(${kind === 'skill' ? '随包捆绑的技能清单' : '随包手册索引'})`)
  need(items.length <= most, `${kind}.items 最多 ${most} 条`)
  // Shared by the entries of one section, so repeats are found across the list; skills and manuals
  // do not see each other's names.
  const [names, dirs] = [new Set<string>(), new Set<string>()]
  const checked = items.map((entry) => {
    const item = needRecord(entry, `${kind}.items 每项必须是对象({ dir, name, description })`)
    const { dir, name, description } = item
    const example = kind === 'skill' ? 'skills/foo' : 'manual/getting-started'
    need(isSafeWispRelativePath(dir), `${kind}.items[].dir 必须是包内安全相对路径(如 "${example}"),得到 ${quoted(dir)}`)
    // The taken paths must arrive in small letters, because only dir is folded here. Skills are
    // passed an empty list, so this rule bites for manuals alone.
    const isFree = !taken.some((path) => pathsConflict(dir.toLowerCase(), path))
    need(isFree, `${kind}.items[].dir ${quoted(dir)} 与插件声明文件路径大小写折叠后冲突`)
    need(
      matches(ITEM_NAME, name) && name.length <= LIMITS.name,
      `${kind}.items[].name 必须是小写字母/数字加单连字符分段(禁首尾/连续连字符)、长度 1–${LIMITS.name},得到 ${quoted(name)}`,
    )
    // Trimming serves the test alone; the description is stored with its spaces.
    need(
      readText(description, descriptionMax)?.trim(),
      `${kind}.items[].description 必须是 1–${descriptionMax} 字符的非空字符串`,
    )
    need(!names.has(name.toLowerCase()), `${kind}.items 含重复 name ${quoted(name)}`)
    // Folding matters for folders, where 'skills/Foo' repeats 'skills/foo'; names are in small
    // letters already through ITEM_NAME.
    need(!dirs.has(dir.toLowerCase()), `${kind}.items 含重复 dir ${quoted(dir)}`)
    names.add(name.toLowerCase())
    dirs.add(dir.toLowerCase())
    return { ...unknownDeclarationFields(item, ['dir', 'name', 'description']), dir, name, description }
  })
  return { ...unknownDeclarationFields(section, ['items']), items: checked }
}

export function checkSkills({ raw, slots }: CheckedManifest): UnknownRecord {
  if (raw.skill === undefined) {
    need(!slots.includes('skill'), 'slots 声明了 "skill" 但缺少 skill 详单(items 技能清单必填)')
    return {}
  }
  const skill = needRecord(
    raw.skill,
    'skill 详单必须是对象(如 { "items": [{ "dir": "skills/foo", "name": "foo", "description": "..." }] })',
  )
  need(slots.includes('skill'), '声明了 skill 详单但 slots 未包含 "skill"')
  return { skill: checkItems(skill, 'skill', LIMITS.skills, 1_024, []) }
}

/**
 * No slot goes with a manual, so it is compared with the declared paths only.
 */
export function checkManual({ raw, declaredPaths }: CheckedManifest): UnknownRecord {
  if (raw.manual === undefined) return {}
  const manual = needRecord(
    raw.manual,
    'manual 必须是对象(如 { "items": [{ "dir": "manual/getting-started", "name": "getting-started", "description": "..." }] })',
  )
  return { manual: checkItems(manual, 'manual', LIMITS.manuals, LIMITS.manualDescription, declaredPaths) }
}

export function checkSetup({ raw }: CheckedManifest): UnknownRecord {
  if (raw.setup === undefined) return {}
  const setup = needRecord(raw.setup, 'setup 必须是对象(如 { "requires": [{ "anyOf": ["secret:api_key"] }] })')
  const { groups, alternatives } = LIMITS
  // An empty list is valid here and survives as { requires: [] }, which stays distinct from a
  // manifest without setup.
  need(
    Array.isArray(setup.requires) && setup.requires.length <= groups,
    `setup.requires 必须是 0–${groups} 组的数组(空数组 = 显式声明无使用前置需求)`,
  )
  const network = asRecord(raw.network)
  // Bindings with an oauthSecret are left out, so an entry that refers to one fails as undeclared.
  const bindings = keysOf(asRecord(raw.node)?.secretBindings).filter(({ oauthSecret }) => !oauthSecret)
  const secrets = [...keysOf(network?.secrets), ...bindings]
  const connections = keysOf(network?.connections)

  const readEntry = (entry: unknown): UnknownRecord => {
    if (typeof entry === 'string') {
      // The key is everything after the first colon: 'secret:a:b' gives 'secret' and 'a:b'.
      // Without a match the empty list leaves key undefined, and need refuses the entry.
      const [, kind, key] = /^(secret|connection):(.+)$/s.exec(entry) ?? []
      need(
        key,
        `setup 条目 ${quoted(entry)} 形态不对(字符串条目须为 "secret:<key>" 或 "connection:<key>";kv 用对象 { "kv": "<key>", "label": "..." })`,
      )
      if (kind === 'connection') {
        need(
          connections.some((one) => one.key === key),
          `setup 引用了未声明的连接 ${quoted(key)}(必须逐字取自 network.connections[].key)`,
        )
        return { kind, key }
      }
      // The record itself is needed, not just the fact that it exists, because its source is
      // tested next.
      const secret = secrets.find((one) => one.key === key)
      need(
        secret,
        `setup 引用了未声明的凭证 ${quoted(key)}(必须逐字取自 network.secrets[].key 或 node.secretBindings[].key)`,
      )
      const { source } = secret
      need(
        !HOST_DERIVED.includes(source as string),
        `setup 不允许引用 ${String(source)} 源凭证 ${quoted(key)}(Host 派生身份没有用户配置动作可引导)`,
      )
      return { kind, key }
    }
    const { kv, label } = needRecord(entry, 'setup.requires[].anyOf 每条必须是字符串引用或 { "kv", "label" } 对象')
    // Must be tested separately, since 'constructor' and '__proto__' both fit the pattern that
    // follows. A kv that is no string passes this line and fails at the pattern.
    need(
      typeof kv !== 'string' || !isWispManifestReservedRecordKey(kv),
      `setup kv 条目的 kv 不允许使用对象保留键名 ${quoted(kv)}`,
    )
    need(matches(/^[a-zA-Z0-9_.-]{1,64}$/, kv), 'setup kv 条目的 kv 必须是 1–64 位字母/数字/下划线/点/连字符的键名')
    need(readText(label, 64)?.trim(), 'setup kv 条目必须带 1–64 字符的 label(kv 键名宿主无先验,弹窗要有名字可展示)')
    need(
      raw.settingsHtml !== undefined,
      'setup 引用了 kv 参数但没有 settingsHtml——参数由意识设置界面收单,没有界面就没人填',
    )
    return { kind: 'kv', key: kv, label }
  }
  // Each group is a choice of alternatives, and the references in it are resolved one by one by
  // readEntry.
  const requires = setup.requires.map((group) => {
    const anyOf = asRecord(group)?.anyOf
    need(
      Array.isArray(anyOf) && anyOf.length > 0 && anyOf.length <= alternatives,
      `setup.requires 每组必须是 { "anyOf": [...] } 且组内 1–${alternatives} 条`,
    )
    // Made anew for each group, so 'secret:a' may stand in two groups but not twice in one. The
    // kind is part of the name, which keeps 'secret:a' and 'kv:a' apart.
    const seen = new Set<string>()
    const entries = anyOf.map((entry) => {
      const found = readEntry(entry)
      const name = `${String(found.kind)}:${String(found.key)}`
      need(!seen.has(name), `setup 同组内含重复条目 ${quoted(name)}`)
      seen.add(name)
      return found
    })
    return { anyOf: entries }
  })
  // Rebuilt from the resolved entries, so 'secret:api_key' has become { kind: 'secret', key:
  // 'api_key' }. Other members of setup are not carried over.
  return { setup: { requires } }
}
