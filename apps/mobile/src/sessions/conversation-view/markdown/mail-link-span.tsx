/*
 * Draws a web link and decides on touch where it leads. If the conversation's computer is online
 * it is asked whether the address holds a mail; a mail opens in the app's preview, anything else
 * outside. Because the answer takes time, what was true at the touch is compared with what is true
 * afterwards.
 */
import { useContext, useRef } from 'react'
import type { StyleProp, TextStyle } from 'react-native'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useIsShown } from '@/lib/use-is-shown'
import { openUrl } from '@/platform/device/links'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { Text } from '@/ui/text/text'
import { isLinkedMail } from '../../mail-preview/read-linked-mail'
import { ChatFilePathContext } from '../../rich-text/links/chat-file-path-context'

interface MailLinkSpanProps {
  url: string
  text: string
  style: StyleProp<TextStyle>
}
/**
 * A failed opening is dropped silently, whether or not openUrl returns a promise.
 */
const openOutside = (url: string) => void Promise.resolve(openUrl(url)).catch(() => undefined)

/** A link into the web. Where the computer can read what lies there as a mail, it is shown in the app. */
export function MailLinkSpan({ url, text, style }: MailLinkSpanProps) {
  const task = useContext(ChatFilePathContext)
  const { invoke, getConnectionState } = useDeviceLinkOperations()
  const push = useGuardedPush()
  // The closure below keeps the task and address of the touch; this ref holds those of the latest
  // render.
  const latest = useRef({ task, url })
  latest.current = { task, url }
  // Whoever has left the conversation is led nowhere any more.
  const isShown = useIsShown()
  // A ref and not state: a second touch is ignored at once, without waiting for a render.
  const isAsking = useRef(false)

  const open = async () => {
    if (isAsking.current) return
    // Without a conversation, for an address that is not https, or with the computer not online,
    // there is nobody to ask.
    if (!task || !url.startsWith('https://') || getConnectionState(task.deviceId).status !== 'online') {
      openOutside(url)
      return
    }
    const { deviceId, sessionId } = task
    const owner = getMobileAuthOwner()
    isAsking.current = true
    const isMail = await isLinkedMail(invoke, { deviceId, sessionId }, url)
    isAsking.current = false
    const now = latest.current
    // If the link is gone, the account has changed, or the text now shows another address or
    // session, the answer opens nothing at all, neither the preview nor the browser.
    if (!isShown() || !isMobileAuthOwnerCurrent(owner) || now.url !== url || now.task?.sessionId !== sessionId) return
    if (isMail) push({ pathname: '/mail-preview', params: { deviceId, sessionId, url } })
    else openOutside(url)
  }
  return (
    <Text accessibilityRole="link" onPress={() => void open()} style={style}>
      {text}
    </Text>
  )
}
