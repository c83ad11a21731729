import { useEffect, useReducer } from 'react'
import { type MailCard, mailCardStatus } from 'tamber-shared/mail/mail-card'
import { every } from '@/lib/clock'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'

const TICK_MS = 250

/** How far a mail is; while it can be taken back, for how much longer. */
export function MailStatus({ mail }: { mail: MailCard }) {
  const styles = usePluginFormStyles()
  const [, tick] = useReducer((count: number) => count + 1, 0)
  const deadline = mail.pendingSend?.deadline
  useEffect(() => (deadline === undefined ? undefined : every(TICK_MS, tick)), [deadline])
  return (
    <Text style={styles.hint} testID="plugins.mail.status">
      {mailCardStatus(mail)}
    </Text>
  )
}
