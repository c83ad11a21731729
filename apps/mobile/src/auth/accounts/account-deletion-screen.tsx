/*
 * Leads the signed-in user through deleting the account: whether it may be deleted, what that
 * entails, an acknowledgement, a code, and the final confirmation. `useAccountDeletion` supplies
 * the availability, the challenge, the busy flag and the error, and the screen chooses its parts
 * by them. The tick and the typed digits are kept in the confirmation card alone. Buttons call the
 * hook's functions, and what comes of it is seen here as new values of those fields.
 */
import { useRouter } from 'expo-router'
import { Check } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { SafeAreaView } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { AboveKeyboard } from '@/ui/keyboard/above-keyboard'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { useAuth } from '../auth-context'
import { CODE_LENGTH, digitsOfCode } from '../login/login-input-rules'
import { type LoginTextKey, loginText } from '../login-texts'
import { useAccountDeletion } from './use-account-deletion'

/**
 * Has a text for each availability status other than `available`. `satisfies` checks the text keys
 * yet keeps the exact property names, so the lookup by status below stays typed, and a new status
 * needs its line here.
 */
const REFUSALS = {
  pending: 'accountDeletionErrorPending',
  processing: 'accountDeletionErrorProcessing',
  unavailable: 'accountDeletionErrorUnavailable',
} satisfies Record<string, LoginTextKey>

/** Deletes the signed-in account, after a code and an acknowledgement. */
export function AccountDeletionScreen() {
  const router = useRouter()
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { user } = useAuth()
  const deletion = useAccountDeletion()
  // Without an availability, an error takes the notice that offers to ask again. Once deletion is
  // known to be available, errors belong to the confirmation card instead. The two therefore never
  // show together, although they share a test ID.
  const { availability } = deletion
  return (
    <SafeAreaView style={styles.screen} testID="accountDeletion.screen">
      <SimpleStackHeader
        title={t('settings.accountDeletion.title')}
        subtitle={user?.email ?? undefined}
        onBack={() => goBackGuarded(router, '/devices')}
      />
      <AboveKeyboard style={styles.fill}>
        <ScrollView contentContainerStyle={styles.content} keyboardShouldPersistTaps="handled">
          {deletion.loading ? (
            <View accessibilityRole="progressbar" style={styles.loading}>
              <Spinner />
              <Text style={styles.body}>{loginText('loading')}</Text>
            </View>
          ) : null}
          {availability && availability.status !== 'available' ? (
            <View style={[styles.card, styles.notice]} testID="accountDeletion.notice">
              <Text style={styles.body}>{loginText(REFUSALS[availability.status])}</Text>
            </View>
          ) : null}
          {availability?.status === 'available' ? (
            <>
              <Consequences graceDays={availability.graceDays} />
              <Confirmation deletion={deletion} />
            </>
          ) : null}
          {availability || !deletion.error ? null : (
            <ErrorNotice
              message={deletion.error}
              actions={<ErrorNoticeAction primary label={t('session.screen.retry')} onPress={deletion.askAgain} />}
              testID="accountDeletion.error"
            />
          )}
        </ScrollView>
      </AboveKeyboard>
    </SafeAreaView>
  )
}

/**
 * Stands in one of two places in the card: under the code field once there is a challenge, or
 * above the send button before that. Without a text it leaves no gap, as it draws nothing.
 */
function DeletionError({ text }: { text: string | null }) {
  const styles = useThemedStyles(createStyles)
  return text ? (
    <Text accessibilityRole="alert" style={styles.error} testID="accountDeletion.error">
      {text}
    </Text>
  ) : null
}

/**
 * The last row depends on the grace period: with `graceDays` at 7 it is the grace text with a
 * count of 7, with 0 it is the final one.
 */
function Consequences({ graceDays }: { graceDays: number }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.card}>
      <Text accessibilityRole="header" style={styles.title}>
        {t('settings.accountDeletion.impactTitle')}
      </Text>
      <ImpactRow>{t('settings.accountDeletion.impactAccount')}</ImpactRow>
      <ImpactRow>{t('settings.accountDeletion.impactComputers')}</ImpactRow>
      <ImpactRow>
        {graceDays > 0
          ? t('settings.accountDeletion.impactGrace', { count: graceDays })
          : t('settings.accountDeletion.impactFinal')}
      </ImpactRow>
    </View>
  )
}

/**
 * The text takes the width that the bullet leaves, so a long one wraps beside the bullet and not
 * beneath it.
 */
function ImpactRow({ children }: { children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.impact}>
      <View style={styles.bullet} />
      <Text style={[styles.body, styles.fill]}>{children}</Text>
    </View>
  )
}

/**
 * The tick opens the way to sending a code, and the challenge that follows brings in the code
 * field and the button that deletes. Both pieces of state start anew whenever the card is mounted
 * again.
 */
function Confirmation({ deletion }: { deletion: ReturnType<typeof useAccountDeletion> }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [acknowledged, setAcknowledged] = useState(false)
  const [code, setCode] = useState('')
  const { challenge, busy } = deletion
  // The tick is asked for here as well, because it can be taken back after the code was sent.
  // Doing so disables both buttons, while the digits stay in the field.
  const isComplete = acknowledged && code.length === CODE_LENGTH
  // Serves the first sending and each repeat. The field is emptied first, so that digits typed for
  // an earlier code are not confirmed against the new one.
  const sendCode = () => {
    setCode('')
    void deletion.sendCode()
  }
  // Before there is a challenge, the send button shows that work is going on. Afterwards the
  // confirm button shows it, even while a code is sent again, and the send button is merely
  // disabled. The masked target is put into its text by a function, because `replace` would read a
  // `$` in a plain string as a pattern.
  return (
    <View style={styles.card}>
      <Touchable
        accessibilityRole="checkbox"
        accessibilityState={{ checked: acknowledged }}
        onPress={() => setAcknowledged(!acknowledged)}
        testID="accountDeletion.acknowledge"
        style={styles.acknowledgement}
      >
        <View style={[styles.box, acknowledged && styles.checkedBox]}>
          {acknowledged ? <Check size={16} strokeWidth={2.5} color={colors.ctaText} /> : null}
        </View>
        <Text style={[styles.footnote, styles.fill]}>{t('settings.accountDeletion.acknowledge')}</Text>
      </Touchable>
      {challenge ? (
        <>
          <TextInput
            autoFocus
            accessibilityLabel={loginText('codePlaceholder')}
            placeholder={'•'.repeat(CODE_LENGTH)}
            placeholderTextColor={colors.textPlaceholder}
            value={code}
            onChangeText={(text) => setCode(digitsOfCode(text))}
            keyboardType="number-pad"
            autoComplete="one-time-code"
            editable={!busy}
            style={styles.code}
            testID="accountDeletion.codeInput"
          />
          <Text style={styles.hint}>{loginText('codeSentTo').replace('{target}', () => challenge.targetMasked)}</Text>
          <DeletionError text={deletion.error} />
          <MainWindowActionButton
            action={{
              label: t('settings.accountDeletion.confirm'),
              tone: 'danger-solid',
              busy,
              disabled: !isComplete,
              // Nothing waits for the promise: progress and failure reach the card through `busy`
              // and `error` of the hook.
              onPress: () => void deletion.confirm(code),
              testID: 'accountDeletion.confirm',
            }}
          />
        </>
      ) : (
        <DeletionError text={deletion.error} />
      )}
      <MainWindowActionButton
        action={{
          label: loginText(challenge ? 'resendCode' : 'sendCode'),
          disabled: busy || !acknowledged,
          busy: busy && !challenge,
          onPress: sendCode,
          testID: 'accountDeletion.sendCode',
        }}
      />
    </View>
  )
}

/**
 * Shared by all components here, each of which passes it to `useThemedStyles` to get the colours
 * of the theme. `as const` keeps values such as 'row' as literal types, which style props demand.
 * Some sizes depend on each other: the box of 22 has a border of 1 on each side, which leaves 20
 * for the check mark of 16.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    content: { width: '100%', maxWidth: 560, alignSelf: 'center', gap: spacing.lg, padding: spacing.lg },
    loading: { alignItems: 'center', gap: spacing.md, padding: spacing.xl },
    card: {
      gap: spacing.md,
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    notice: { borderColor: colors.borderStrong },
    title: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    body: { ...textStyles.bodySmall, color: colors.textSecondary },
    fill: { flex: 1 },
    impact: { flexDirection: 'row', gap: spacing.md },
    bullet: { width: 5, height: 5, marginTop: 9, borderRadius: radius.pill, backgroundColor: colors.textTertiary },
    acknowledgement: { minHeight: 44, flexDirection: 'row', gap: spacing.md },
    box: {
      width: 22,
      height: 22,
      marginTop: 1,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: 1,
      borderColor: colors.borderStrong,
    },
    checkedBox: { borderColor: colors.cta, backgroundColor: colors.cta },
    footnote: { ...textStyles.footnote, color: colors.textSecondary },
    code: {
      ...textStyles.title,
      minHeight: 56,
      textAlign: 'center',
      letterSpacing: 8,
      color: colors.textPrimary,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surface,
    },
    hint: { ...textStyles.footnote, color: colors.textTertiary },
    error: { ...textStyles.footnote, color: colors.errorText },
  }) as const
