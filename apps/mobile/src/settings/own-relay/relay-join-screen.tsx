/*
 * Shows the join as one screen whose content follows the state of a RelayJoin. With nothing chosen
 * it offers the choice of a relay; a link or an offer then moves it through looking or requesting,
 * the question, the code to compare, and the end. The components here decide nothing about the
 * join itself: buttons call its methods, and the new state picks the next step. Starting over
 * clears both the pending link and the join, which leads back to the choice.
 */
import { useRouter } from 'expo-router'
import { CircleAlert, CircleCheck } from 'lucide-react-native'
import { View } from 'react-native'
import type { RelayInfo } from '@/device-link/client/self-hosted/relay-pairing'
import { useTranslation } from '@/i18n/use-translation'
import { clearRelayJoinIntent } from '@/invitations/relay-join'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { SettingsFrame } from '../settings-frame'
import { ChooseRelay } from './choose-relay'
import { JoinCard } from './join-card'
import { joinErrorText } from './join-errors'
import { JoinQuestion } from './join-question'
import { Notice } from './notice'
import { AccountRelayIdentity, RelayIdentity } from './relay-identity'
import type { RelayJoin, RelayJoinState } from './relay-join'
import { useRelayJoin } from './use-relay-join'
import { VerifyCode } from './verify-code'

/** Makes this phone a member of a relay that somebody runs themselves. */
export function RelayJoinScreen() {
  const { t } = useTranslation()
  const { join, state, isSignedIn } = useRelayJoin()
  const { link, offer, status } = state
  // The status alone isn't enough: it is also idle while a link is being looked up, and that
  // belongs to the steps below.
  const isChoosing = !link && !offer && status.kind === 'idle'
  return (
    <SettingsFrame title={t('relay.join.title')} testID="relayJoin">
      {isChoosing ? (
        <ChooseRelay onOffer={(chosen) => void join.ask(chosen)} />
      ) : (
        <JoinCard>
          <JoinStep join={join} state={state} isSignedIn={isSignedIn} />
        </JoinCard>
      )}
    </SettingsFrame>
  )
}

interface StepProps {
  join: RelayJoin
  state: RelayJoinState
  isSignedIn: boolean
}

function JoinStep({ join, state, isSignedIn }: StepProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const router = useRouter()
  const { status, link, offer, info } = state
  // A link's address goes before an offer's.
  const baseUrl = link?.baseUrl ?? offer?.baseUrl ?? ''
  // An offer is shown whatever relay is passed, so requesting can pass null and still say whose
  // relay it is. With neither an offer nor relay info nothing is drawn.
  const identity = (relay: RelayInfo | null) => {
    if (offer) return <AccountRelayIdentity offer={offer} />
    return relay && <RelayIdentity info={relay} baseUrl={baseUrl} />
  }
  // Shared by the steps so that each one before the end has a way out; only joined leaves it out.
  // While waiting it reads as a cancel, otherwise as choosing another relay.
  const startOver = (
    <MainWindowActionButton
      action={{
        label: t(status.kind === 'waiting' ? 'relay.join.cancel' : 'relay.join.another'),
        // The pending link is kept outside the join, so resetting the join alone would leave that
        // link pending.
        onPress() {
          clearRelayJoinIntent()
          join.reset()
        },
        testID: 'relayJoin.startOver',
      }}
    />
  )
  switch (status.kind) {
    case 'requesting':
      return (
        <>
          {identity(null)}
          <Waiting words={t('relay.join.requesting')} />
          {startOver}
        </>
      )
    // Both share a branch so that the question stays in place during submitting, with its button
    // busy.
    case 'idle':
    case 'submitting':
      // The question needs the link and the relay's answer. Until both are there the spinner
      // stands in, with the address as a hint of what is being looked for.
      if (!link || !info)
        return (
          <>
            <Waiting words={t('relay.join.looking')} detail={baseUrl} />
            {startOver}
          </>
        )
      return (
        <>
          {identity(info)}
          <JoinQuestion
            link={link}
            isBusy={status.kind === 'submitting'}
            isSignedIn={isSignedIn}
            onJoin={() => void join.join()}
          >
            {startOver}
          </JoinQuestion>
        </>
      )
    // The relay info now comes from the status, as it does for joined and failed, rather than from
    // the looked-up info in the state.
    case 'waiting':
      return (
        <>
          {identity(status.info)}
          <VerifyCode code={status.verifyCode} />
          {startOver}
        </>
      )
    // The phone is a member even if withoutNetwork is set; only the message differs.
    case 'joined':
      return (
        <Notice
          icon={CircleCheck}
          iconColor={colors.statusDone}
          heading={t('relay.join.joinedTitle', { name: status.info.name })}
          message={t(status.withoutNetwork ? 'relay.join.joinedWithoutNetwork' : 'relay.join.joinedBody')}
          action={{
            label: t('relay.join.done'),
            primary: true,
            // Goes back to the start screen and closes the screens above it, rather than stacking
            // another one on top.
            onPress: () => router.dismissTo('/'),
            testID: 'relayJoin.done',
          }}
        />
      )
    case 'failed': {
      // A null retry means that trying the same again is not on offer, as after a refusal by the
      // owner; then only the text and the way to another relay remain. With a retry, the error
      // sign and the bare address appear only if neither info nor an offer already shows which
      // relay it was.
      const { retry, code } = status
      return (
        <>
          {identity(status.info)}
          {retry ? (
            <Notice
              icon={status.info || offer ? undefined : CircleAlert}
              iconColor={colors.statusError}
              message={t(joinErrorText(code))}
              detail={status.info || offer ? undefined : baseUrl}
              action={{
                label: t('relay.join.retry'),
                primary: true,
                onPress: () => void join.retry(),
                testID: 'relayJoin.retry',
              }}
            >
              {startOver}
            </Notice>
          ) : (
            <>
              <Text accessibilityLiveRegion="polite" style={styles.failure} testID="relayJoin.message">
                {t(joinErrorText(code))}
              </Text>
              {startOver}
            </>
          )}
        </>
      )
    }
  }
}

/**
 * The detail is cut after two lines, so a long address can't stretch the card.
 */
function Waiting({ words, detail }: { words: string; detail?: string }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.loading}>
      <Spinner size={iconSize.lg} />
      <Text accessibilityLiveRegion="polite" style={{ ...textStyles.bodySmall, color: colors.textPrimary }}>
        {words}
      </Text>
      {detail ? (
        <Text numberOfLines={2} style={styles.detail}>
          {detail}
        </Text>
      ) : null}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    failure: { ...textStyles.bodySmall, color: colors.errorText },
    loading: { alignItems: 'center', gap: spacing.sm, paddingVertical: spacing.xl },
    detail: { ...textStyles.footnote, color: colors.textSecondary, textAlign: 'center' },
  }) as const
