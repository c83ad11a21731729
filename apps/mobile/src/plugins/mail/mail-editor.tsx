/*
 * Lets the user edit a mail's body in an embedded page and hands the changed source to the parent.
 * The page reports texts by run id; `take` merges them with the earlier ones and applies the whole
 * set to `source`, which stays put while the user types. The parent has to give back through
 * `html` what it got from `onChange`, since another value counts as another mail and drops the
 * edits. `flush` asks the page for its last words and settles when they have been taken over or
 * the time is up.
 */
import { type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readNumber, type UnknownRecord } from '@/lib/read-record'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'
import { MailFrame, type MailFrameHandle } from './mail-frame'
import { applyMailInlineEdits } from './mail-source'

export interface MailEditorHandle {
  /** Takes over what was typed last; false when it can't be sent as it stands. */
  flush(): Promise<boolean>
}
interface MailEditorProps {
  html: string
  disabled: boolean
  title: string
  pictures: Readonly<Record<string, string>>
  onChange: (html: string, text: string) => void
  /** Where the user writes, in the window's measure. */
  onCaret?: (area: { top: number; bottom: number }) => void
  ref?: Ref<MailEditorHandle>
}
/**
 * How long a flush waits. A page that is gone or not loaded yet gives no answer, and without this
 * limit the promise would stay open.
 */
const ANSWER_MS = 2_000

/** The body of a mail, edited where it stands: its source changes in the edited words alone. */
export function MailEditor({ html, disabled, title, pictures, onChange, onCaret, ref }: MailEditorProps) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  const page = useRef<MailFrameHandle>(null)
  const [isRefused, setRefused] = useState(false)
  // Changes when another mail comes, not on an edit: MailFrame makes a new page for a new source,
  // and the user would lose the caret.
  const [source, setSource] = useState(html)
  // A ref, because messages arrive between renders and need the newest values at once. `emitted`
  // is the HTML the parent was last given, `edits` what was typed since `source` was set.
  const state = useRef({ emitted: html, edits: {} as Record<string, string>, isRefused: false })
  const answers = useRef(new Map<number, () => void>())
  const asked = useRef(0)

  // The user's own edit comes back from the card; anything else is another mail.
  useEffect(() => {
    if (html === state.current.emitted) return
    state.current = { emitted: html, edits: {}, isRefused: false }
    setRefused(false)
    setSource(html)
  }, [html])
  const setEditable = () => page.current?.post({ type: 'editable', on: !disabled })
  useEffect(setEditable, [disabled])

  const take = (given: unknown) => {
    const { current } = state
    const changes = Object.entries(asRecord(given) ?? {}).filter(([, text]) => typeof text === 'string')
    // Sending locks the card first and then asks for the last words.
    if (changes.length === 0 || (disabled && answers.current.size === 0)) return
    current.edits = { ...current.edits, ...(Object.fromEntries(changes) as Record<string, string>) }
    // Ids are indexes into the runs of `source`, so the edits go there and not into the HTML given
    // out last. A line break typed into run 0 becomes a `br` and splits it in three, which would
    // shift the ids behind it.
    const next = applyMailInlineEdits(source, current.edits)
    current.isRefused = next === null
    setRefused(next === null)
    // When refused, the parent keeps the last HTML that could be sent, and the edits stay here so
    // that shorter text can still succeed.
    if (!next || next.html === current.emitted) return
    current.emitted = next.html
    onChange(next.html, next.text)
  }
  const receive = (type: string, message: UnknownRecord) => {
    // A page that has just loaded does not know whether it may be edited; the effect on `disabled`
    // may have run before it could listen.
    if (type === 'mail-ready') setEditable()
    if (type !== 'mail-text') return
    take(message.edits)
    const id = readNumber(message.asked)
    // Comes after `take`, so the waiting flush reads whether these very words were refused.
    if (id !== null) answers.current.get(id)?.()
  }
  useImperativeHandle(ref, () => ({
    flush: () =>
      new Promise((resolve) => {
        asked.current += 1
        const id = asked.current
        const end = (isTaken: boolean) => {
          clearTimeout(timer)
          answers.current.delete(id)
          resolve(isTaken)
        }
        const timer = setTimeout(() => end(false), ANSWER_MS)
        answers.current.set(id, () => end(!state.current.isRefused))
        page.current?.post({ type: 'flush', id })
      }),
  }))
  return (
    <>
      <MailFrame
        ref={page}
        isEditable
        onCaret={onCaret}
        onMessage={receive}
        pictures={pictures}
        source={source}
        testID="plugins.mail.body"
        title={title}
      />
      {isRefused ? (
        <Text accessibilityRole="alert" style={styles.error} testID="plugins.mail.refused">
          {t('plugins.mailTooLong')}
        </Text>
      ) : null}
    </>
  )
}
