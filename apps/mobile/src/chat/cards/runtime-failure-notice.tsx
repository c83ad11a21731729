/*
 * Shows that a bot's turn failed, with the translated summary and advice, and the code itself in
 * the details. The code picks the texts, unless the shared reader in the notices module recognises
 * the reason, which then picks them instead.
 */
import { useTranslation } from '@/i18n/use-translation'
import { AgentErrorDetails } from '@/sessions/conversation-view/bubble/agent-error-details'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { readBotGroupRuntimeFailureReason } from './notices'

interface NoticeProps {
  code: string
  /** Of the bot that failed. */
  name: string
  reason?: string
}

/** What the owner of the bot can change. */
const SET_UP_BY_OWNER = [
  ...['IMAGE_INPUT_UNSUPPORTED', 'MODEL_UNAVAILABLE', 'AUTH_REQUIRED', 'QUOTA_EXCEEDED', 'RATE_LIMITED'],
  ...['UPSTREAM_OVERLOADED', 'RUNTIME_TIMEOUT', 'REMOTE_DEVICE_LIMIT', 'REMOTE_TOTAL_LIMIT'],
]

/** A bot that could not answer, with why and what helps. */
export function BotGroupRuntimeFailureNotice({ code, name, reason }: NoticeProps) {
  const { t } = useTranslation()
  const known = readBotGroupRuntimeFailureReason(code, reason)
  // RUNTIME_TIMEOUT with 'unclaimed_timeout' leads to runtimeFailureReason.unclaimed_timeout; with
  // another reason it leads to runtimeFailure.RUNTIME_TIMEOUT.
  const base = known ? `groupChat.notice.runtimeFailureReason.${known}` : `groupChat.notice.runtimeFailure.${code}`
  // A recognised reason suppresses the setup hint, even though its code RUNTIME_TIMEOUT is in the
  // list.
  const hint = !known && SET_UP_BY_OWNER.includes(code) ? `\n${t('groupChat.notice.runtimeFailureSetupHint')}` : ''
  return (
    <ErrorNotice message={t(`${base}.summary`, { name })} description={t(`${base}.advice`)} testID="botGroup.notice">
      <AgentErrorDetails message={t('groupChat.notice.runtimeFailureDetails', { code }) + hint} />
    </ErrorNotice>
  )
}
