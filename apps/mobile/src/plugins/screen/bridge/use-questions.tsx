/*
 * Shows questions one at a time in a modal card and gives each asker a promise of yes or no. `ask`
 * adds an entry to the end of `asked`, and the card draws the first entry. That entry's `settle`
 * is called by an answer, by its timer or on unmount; it removes the entry, which brings up the
 * next. `askForPage` uses the same queue, behind a gate kept in `pageMayAskAt`.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ModalCard } from '@/ui/sheets/modal-card'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../../plugin-form-styles'

export interface PluginQuestion {
  title: string
  body?: string
  confirmText?: string
  cancelText?: string
  danger?: boolean
  /** After it, nobody waits for the answer any more. */
  expiresAt?: number
}
interface CardProps extends PluginQuestion {
  busy?: boolean
  onAnswer: (accepted: boolean) => void
}

/** A question that stands over the page until it is answered; turning away is a no. */
export function QuestionCard({ title, body, confirmText, cancelText, danger = false, busy, onAnswer }: CardProps) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  return (
    <ModalCard
      visible
      onRequestClose={() => onAnswer(false)}
      onPressBeside={() => onAnswer(false)}
      style={styles.card}
      testID="plugins.question"
      backdropTestID="plugins.question.backdrop"
    >
      <Text accessibilityRole="header" style={styles.title}>
        {title}
      </Text>
      {body ? (
        <Text selectable style={styles.text}>
          {body}
        </Text>
      ) : null}
      <View style={[styles.actions, { marginTop: spacing.sm }]}>
        <MainWindowActionButton
          grow
          action={{
            ...{ label: cancelText || t('plugins.cancel'), disabled: busy },
            ...{ onPress: () => onAnswer(false), testID: 'plugins.question.cancel' },
          }}
        />
        <MainWindowActionButton
          grow
          action={{
            ...{ label: confirmText || t('plugins.management.allow'), tone: danger ? 'danger-solid' : 'primary', busy },
            ...{ onPress: () => onAnswer(true), testID: 'plugins.question.confirm' },
          }}
        />
      </View>
    </ModalCard>
  )
}

interface Asked {
  question: PluginQuestion
  settle: (accepted: boolean) => void
}

/** Time enough to leave a page that asks on and on. */
const PAUSE_MS = 3_000

interface Questions {
  ask: (question: PluginQuestion) => Promise<boolean>
  /** For what the page itself brings up: one question at a time, and none for a while after a no. */
  askForPage: (question: PluginQuestion) => Promise<boolean>
  card: ReactNode
}

/** Asks one question after the other. Whoever leaves has said no to all of them. */
export function useQuestions(): Questions {
  const [asked, setAsked] = useState<readonly Asked[]>([])
  // Kept beside the state because the unmount cleanup is made once and would only see the first,
  // empty `asked`. The set always holds the questions still open.
  const open = useRef(new Set<(accepted: boolean) => void>())
  useEffect(
    () => () => {
      for (const settle of open.current) settle(false)
    },
    [],
  )
  const ask = useCallback(
    (question: PluginQuestion) =>
      new Promise<boolean>((resolve) => {
        const { expiresAt } = question
        const isLate = () => expiresAt !== undefined && Date.now() >= expiresAt
        const own: Asked = {
          question,
          settle(accepted) {
            clearTimeout(timer)
            open.current.delete(own.settle)
            setAsked((others) => others.filter((other) => other !== own))
            // The clock is asked again because a timer can fire late: a yes given after
            // `expiresAt` still counts as a no.
            resolve(accepted && !isLate())
          },
        }
        // A question that is already late waits 0 ms and is then settled as a no; without
        // `expiresAt` there is no timer and it stands until answered.
        const wait = expiresAt === undefined ? undefined : Math.max(0, expiresAt - Date.now())
        const timer = wait === undefined ? undefined : setTimeout(() => own.settle(false), wait)
        open.current.add(own.settle)
        setAsked((others) => [...others, own])
      }),
    [],
  )
  const pageMayAskAt = useRef(0)
  const askForPage = useCallback(
    async (question: PluginQuestion) => {
      if (Date.now() < pageMayAskAt.current) return false
      // Shuts the gate while the question is open, so a second one from the page gets false at
      // once and is not queued. A yes opens it again right away; a no at 10,000 ms keeps it shut
      // until 13,000. Running out of time counts as a no here too.
      pageMayAskAt.current = Number.POSITIVE_INFINITY
      const isAccepted = await ask(question)
      pageMayAskAt.current = isAccepted ? 0 : Date.now() + PAUSE_MS
      return isAccepted
    },
    [ask],
  )
  const [first] = asked
  return { ask, askForPage, card: first ? <QuestionCard {...first.question} onAnswer={first.settle} /> : null }
}
