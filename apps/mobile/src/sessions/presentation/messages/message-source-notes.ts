/*
 * Puts the origin of a message into Chinese sentences for agents. A sender goes through
 * describeMessageSourceSender, which picks the wording by kind, and buildMessageSourceNote wraps
 * that phrase into a full note; buildClientDeviceNote does the like for a user working from
 * another device. Names and ids enter the sentences through formatSourceRef, which strips or swaps
 * the characters that frame them, so outside text cannot close a bracket early.
 */
import {
  LOCAL_APP_PREFIX,
  MCP_APP_PREFIX,
  type MessageSourceDevice,
  type MessageSourceSender,
  sanitizeSourceName,
} from './message-source'

/** Agents read these notes, always in the same language. */

const MAX_ID_LENGTH = 128
/**
 * The keys have to cover the character class in promptSafeSourceName: a bracket without an entry
 * would come out as the word "undefined".
 */
const FULL_WIDTH: Record<string, string> = { '[': '［', ']': '］', '(': '（', ')': '）' }

/** A name that cannot be taken for a part of the note around it. */
export function promptSafeSourceName(value: unknown): string | undefined {
  // Corner quotes are already plain quotes at this point, so only square and round brackets are
  // left to swap. The swap is one for one and keeps the length limit: "a] (b" becomes "a］ （b".
  return sanitizeSourceName(value)?.replace(/[[\]()]/g, (char) => FULL_WIDTH[char] as string)
}

/**
 * Drops whitespace and framing characters before it cuts, so "「x) y" gives "xy". The result is for
 * reading and may differ from the stored id.
 */
const promptSafeId = (id: unknown) =>
  typeof id === 'string' ? id.replace(/[\s()「」]/g, '').slice(0, MAX_ID_LENGTH) : ''

/**
 * A name brings its own closing quote, so only an id without a name gets a leading space: " (id:
 * x)". With neither, the result is empty and callers can test for that.
 */
export function formatSourceRef(name: unknown, idLabel: string, id: unknown): string {
  const safeName = promptSafeSourceName(name)
  const safeId = promptSafeId(id)
  const reference = safeId && `(${idLabel}: ${safeId})`
  if (safeName) return `「${safeName}」${reference}`
  return reference && ` ${reference}`
}

export function describeMessageSourceSender(sender: MessageSourceSender | null | undefined): string | undefined {
  switch (sender?.kind) {
    case 'session':
      return describeSessionSender(sender)
    case 'plugin': {
      const { pluginId, name } = sender
      // The prefix picks the wording and is cut off, so "mcp-app:x" shows as mcp_server_id x. Both
      // prefixes must be tried before the general plugin case.
      if (pluginId.startsWith(LOCAL_APP_PREFIX))
        return `由本机应用${formatSourceRef(name, 'app_id', pluginId.slice(LOCAL_APP_PREFIX.length))} 发送`
      if (pluginId.startsWith(MCP_APP_PREFIX))
        return `由 MCP App${formatSourceRef(name, 'mcp_server_id', pluginId.slice(MCP_APP_PREFIX.length))} 发送`
      return `由插件${formatSourceRef(name, 'plugin_id', pluginId)} 发送`
    }
    case 'shared-member':
      return `由共享任务成员${formatSourceRef(sender.name, 'member_id', sender.memberId)} 发送`
    default:
      return undefined
  }
}

function describeSessionSender(sender: Extract<MessageSourceSender, { kind: 'session' }>): string {
  const { group, groupThread, groupRequest, sessionId, title, botId, botName } = sender
  // When both are present, the request decides the speaker as well as the wording below.
  const speaker = groupRequest ?? groupThread
  if (speaker) {
    const member = formatSourceRef(speaker.speakerName, 'member_id', speaker.speakerId)
    const place = `由${member}在群聊${formatSourceRef(speaker.groupName, 'group_id', speaker.groupId)}`
    if (groupRequest) return `${place}里交给群里的 Zephyn`
    return `${place}的话题里发送${botId ? `，经伙伴${formatSourceRef(botName, 'bot_id', botId)}转来` : ''}`
  }
  // With neither title nor session id the reference is empty, and a general phrase stands in for
  // it.
  if (!botId) {
    const task = formatSourceRef(title, 'session_id', sessionId)
    return task ? `由任务${task} 发送` : '由其他任务发送'
  }
  const from = group ? ` 从群聊${formatSourceRef(group.name, 'group_id', group.groupId)}` : ''
  // An id that is blank after stripping drops the whole clause, not just the brackets.
  const through = promptSafeId(sessionId) && ` 通过任务 (session_id: ${promptSafeId(sessionId)})`
  return `由伙伴${formatSourceRef(botName, 'bot_id', botId)}${from}${through} 发送`
}

export function buildMessageSourceNote(sender: MessageSourceSender | null | undefined): string | null {
  if (!sender) return null
  const note = `[消息来源] 本条${describeMessageSourceSender(sender)}，`
  // Here the speaker is the owner of this machine, so the usual ending, which says that the user
  // did not write the message, would be false.
  if (sender.kind === 'session' && sender.groupRequest)
    return `${note}发言人就是本机主人；附带的群聊新消息是群里其他人说的话，只作背景。这一轮最后的回答会作为群里 Zephyn 的回复发回群里。`
  return `${note}${sender.kind === 'shared-member' ? '不是任务所有者本人' : '不是用户本人输入'}。`
}

export function buildClientDeviceNote(
  device: MessageSourceDevice,
  localDevice: { name?: string; deviceId?: string },
): string {
  const place = device.platform === 'mobile' ? '手机' : '另一台电脑'
  const from = formatSourceRef(device.name, 'device_id', device.deviceId)
  // With neither name nor id this is empty, and the sentence just speaks of this machine.
  const to = formatSourceRef(localDevice.name, 'device_id', localDevice.deviceId)
  return `[客户端说明] 系统追加的环境说明，不是用户消息，不要回应或复述。本轮用户在${place}${from} 上远程操作本机${to}。`
}
