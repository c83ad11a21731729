/*
 * Shows a mail in an isolated embedded page and gives the view the height that the page reports.
 * `receive` takes JSON messages from the page, deals with readiness, size and caret, and passes
 * them on to the parent. After the first `mail-ready`, pictures and theme are posted, and again
 * when they or the markup change. The markup is also the key of the page, so a new source or
 * another mode replaces the page instead of updating it.
 */
import { type ComponentRef, type Ref, useEffect, useImperativeHandle, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { encodeBase64Url } from 'tamber-shared/base64url'
import { asRecord, parseJson, readNumber, readText, type UnknownRecord } from '@/lib/read-record'
import { randomBytes } from '@/platform/device/crypto'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { mailPage } from './mail-page'
import type { ToMailPage } from './page/mail-messages'

export interface MailFrameHandle {
  post(message: ToMailPage): void
}
interface MailFrameProps {
  source: string
  title: string
  pictures: Readonly<Record<string, string>>
  isEditable?: boolean
  loadsPictures?: boolean
  /** What the page says of the text, once it stands. */
  onMessage?: (type: string, message: UnknownRecord) => void
  /** Where the user writes, in the window's measure. */
  onCaret?: (area: { top: number; bottom: number }) => void
  testID?: string
  ref?: Ref<MailFrameHandle>
}
/**
 * Stands until the page has sent its first size.
 */
const FIRST_HEIGHT = 160
const MAX_HEIGHT = 1_000_000
/**
 * Counted in characters before parsing. A longer message is dropped without an answer, so a flush
 * whose report is too long ends by its time limit.
 */
const MAX_MESSAGE = 100_000

/** A mail as tall as it is: whatever is around it scrolls. Nothing of the mail itself runs. */
export function MailFrame(props: MailFrameProps) {
  const { source, title, pictures, isEditable = false, loadsPictures = false, onMessage, onCaret } = props
  const { testID, ref } = props
  const { colors, mode } = useTheme()
  const box = useRef<ComponentRef<typeof View>>(null)
  const page = useRef<EmbeddedPageHandle>(null)
  const [height, setHeight] = useState(FIRST_HEIGHT)
  const [isReady, setReady] = useState(false)
  // Made once for the life of the component. A new nonce on each render would change the markup,
  // and with it the key, and reload the page every time.
  const nonce = useMemo(() => encodeBase64Url(randomBytes(16)), [])
  const markup = useMemo(
    () => mailPage(source, { nonce, isEditable, loadsPictures }),
    [source, nonce, isEditable, loadsPictures],
  )
  const post = (message: ToMailPage) => page.current?.post(JSON.stringify(message))
  useImperativeHandle(ref, () => ({ post }))

  const { surface, textPrimary } = colors
  // What is written is seen as its reader will see it: on paper.
  const isDark = mode === 'dark' && !isEditable
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page knows nothing of either
  useEffect(() => {
    if (!isReady) return
    post({ type: 'pictures', pictures })
    post({ type: 'theme', dark: isDark, palette: { surface, text: textPrimary } })
  }, [isReady, markup, pictures, isDark, surface, textPrimary])

  const receive = (text: string) => {
    const message = text.length <= MAX_MESSAGE ? asRecord(parseJson(text)) : null
    const type = readText(message?.type)
    if (!message || !type) return
    if (type === 'mail-ready') setReady(true)
    if (type === 'mail-size') {
      const next = readNumber(message.height, 1, MAX_HEIGHT)
      // A difference of up to 1 is ignored. The new height resizes the page, which may then
      // measure again, and rounding could keep the two going in circles. With 160 known, 160.6
      // changes nothing and 161.2 gives 162.
      if (next !== null) setHeight((known) => (Math.abs(next - known) <= 1 ? known : Math.ceil(next)))
    }
    // The page fills the box, so its own measures become window measures by adding the top of the
    // box: a caret at 20 in a box at 300 is at 320. The box is measured for each message, since it
    // moves when its surroundings scroll.
    const top = readNumber(message.top)
    const bottom = readNumber(message.bottom)
    if (type === 'mail-caret' && onCaret && top !== null && bottom !== null)
      box.current?.measureInWindow((_, y) => onCaret({ top: y + top, bottom: y + bottom }))
    // Messages handled above are passed on as well; MailEditor relies on hearing `mail-ready`.
    onMessage?.(type, message)
  }
  return (
    <View ref={box} style={{ overflow: 'hidden', borderRadius: radius.micro }}>
      <EmbeddedPage
        key={markup}
        ref={page}
        isolated
        onMessage={receive}
        source={{ html: markup }}
        style={{ height, width: '100%' }}
        testID={testID}
        title={title}
      />
    </View>
  )
}
