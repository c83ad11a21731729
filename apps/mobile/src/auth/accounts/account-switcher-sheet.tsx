/*
 * Shows the accounts held by the auth context in a sheet and changes to the one that is tapped.
 * Each opening puts the sheet back to half height and asks for a fresh list. Changing and adding
 * both pass the same question about running work first. The key of the account being changed to is
 * the shared state: while it is set, the rows and the add button are disabled. A change that
 * succeeds asks the parent to close the sheet, while a failure leaves it open and is told in an
 * alert.
 */
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { Touchable } from '@/ui/buttons/touchable'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Spinner } from '@/ui/notices/spinner'
import { MobileUserAvatar } from '@/ui/pictures/user-avatar'
import { showConfirm } from '@/ui/sheets/confirm'
import { SheetModal } from '@/ui/sheets/sheet-modal'
import { SheetSurface } from '@/ui/sheets/sheet-surface'
import { type ContextSheetSnap, computeContextSheetSnapHeights } from '@/ui/sheets/snap-heights'
import { Text } from '@/ui/text/text'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { useAuth } from '../auth-context'
import { authErrorText } from '../login-texts'
import { authErrorCode } from '../service/auth-api-error'
import { presentSavedAccount } from './saved-account-presentation'
import type { MobileSavedAccount } from './vault/account-vault-record'

interface AccountSwitcherProps {
  /**
   * The parent holds this state: the sheet asks to be closed through `onClose` and goes on showing
   * until the value turns false.
   */
  visible: boolean
  /** Work goes on at the user's computers: leaving the account then asks first. */
  hasRunningTasks: boolean
  /**
   * Runs once the question about running work is passed. `onClose` is not called along with it, so
   * the parent decides what becomes of the sheet.
   */
  onAddAccount: () => void
  onClose: () => void
  onClosed?: () => void
}

/** The accounts saved on this phone: one tap changes to another, or adds one more. */
export function AccountSwitcherSheet(props: AccountSwitcherProps) {
  const { visible, hasRunningTasks, onAddAccount, onClose } = props
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const { height } = useAdaptiveWindow()
  const { savedAccounts, accountsLoading, accountsError, syncSavedAccounts, switchAccount } = useAuth()
  const [snap, setSnap] = useState<ContextSheetSnap>('half')
  // The `accountKey` of the row that shows the spinner; null while no change is under way.
  const [switchingKey, setSwitchingKey] = useState<string | null>(null)

  // The sheet can stay mounted while hidden, so the height left by the last use is reset here and
  // not by the initial state.
  useEffect(() => {
    if (!visible) return
    setSnap('half')
    // The rejection is swallowed because nothing awaits this call; the line about a failed sync is
    // drawn from `accountsError` instead.
    void syncSavedAccounts().catch(() => undefined)
  }, [visible, syncSavedAccounts])

  // Gives plain `true` when nothing runs and otherwise the answer to the question. Both callers
  // use `await`, which takes either form.
  const mayLeaveAccount = () =>
    !hasRunningTasks ||
    showConfirm({
      title: t('devices.list.accounts.runningTitle'),
      message: t('devices.list.accounts.runningMessage'),
      cancelLabel: t('devices.common.cancel'),
      confirmLabel: t('devices.list.accounts.switchConfirm'),
      destructive: true,
      cancelable: true,
    })
  // The key is set after the question is answered, so a refusal leaves no spinner behind.
  // `onClose` comes after the awaited change, which keeps the sheet open for another try when that
  // throws.
  const change = async ({ accountKey }: MobileSavedAccount) => {
    if (!(await mayLeaveAccount())) return
    setSwitchingKey(accountKey)
    try {
      await switchAccount(accountKey)
      onClose()
    } catch (error) {
      const code = authErrorCode(error)
      // Somebody has tapped another account since.
      if (code === 'AUTH_FLOW_SUPERSEDED') return
      // An error without a text of its own still gives an alert, with the title alone.
      showAlert({ title: t('devices.list.alert.actionFailed'), message: authErrorText(code) ?? undefined })
    } finally {
      // Runs after the early return above too. Clears the key only if it is still this call's own:
      // when a change to A ends after one to B has begun, the state holds B and B keeps its
      // spinner. The updater form is needed because `switchingKey` in this closure dates from the
      // tap.
      setSwitchingKey((current) => (current === accountKey ? null : current))
    }
  }
  const add = async () => {
    if (await mayLeaveAccount()) onAddAccount()
  }
  // With accounts already listed, a sync shows no placeholder and the rows stay usable. The error
  // line stands below the rows and does not replace them, so a failed sync still lets the user
  // change accounts.
  return (
    <SheetModal
      visible={visible}
      onBackdropPress={onClose}
      onRequestClose={onClose}
      onClosed={props.onClosed}
      backdropTestID="accountSwitcher.backdrop"
    >
      <SheetSurface
        title={t('devices.list.accounts.title')}
        onClose={onClose}
        heights={computeContextSheetSnapHeights({ screenHeight: height, safeAreaTopInset: insets.top })}
        snap={snap}
        onSnapChange={setSnap}
        bottomInset={insets.bottom}
        testID="accountSwitcher.sheet"
        footer={
          <MainWindowActionButton
            action={{
              label: t('devices.list.accounts.add'),
              disabled: switchingKey !== null,
              onPress: add,
              testID: 'accountSwitcher.addAccount',
            }}
          />
        }
      >
        {savedAccounts.map((account) => (
          <AccountRow
            key={account.accountKey}
            account={account}
            switching={account.accountKey === switchingKey}
            disabled={account.isCurrent || switchingKey !== null}
            onPress={() => void change(account)}
          />
        ))}
        {accountsLoading && savedAccounts.length === 0 ? <RemoteListSyncingPlaceholder /> : null}
        {accountsError ? <Text style={styles.error}>{t('devices.list.accounts.syncFailed')}</Text> : null}
      </SheetSurface>
    </SheetModal>
  )
}

interface AccountRowProps {
  account: MobileSavedAccount
  switching: boolean
  /**
   * Set for the current account, which there is no point in changing to, and for all rows during a
   * change, the one with the spinner included.
   */
  disabled: boolean
  onPress: () => void
}

function AccountRow({ account, switching, disabled, onPress }: AccountRowProps) {
  const styles = useThemedStyles(createStyles)
  // A null subtitle drops both the second line and the comma in the spoken label: "Aurora, Ada"
  // becomes "Aurora".
  const { imageUrl, title, subtitle } = presentSavedAccount(account)
  return (
    <Touchable
      accessibilityLabel={subtitle ? `${title}, ${subtitle}` : title}
      accessibilityState={{ busy: switching, selected: account.isCurrent }}
      disabled={disabled}
      // The present account is no fainter than the others.
      disabledStyle={null}
      onPress={onPress}
      testID={`accountSwitcher.account.${account.membershipId}`}
      style={styles.row}
    >
      <MobileUserAvatar imageUrl={imageUrl} name={title} />
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.title}>
          {title}
        </Text>
        {subtitle ? (
          <Text numberOfLines={1} style={styles.subtitle}>
            {subtitle}
          </Text>
        ) : null}
      </View>
      {switching ? <Spinner size={iconSize.md} /> : account.isCurrent ? <ChosenMark /> : null}
    </Touchable>
  )
}

/**
 * The negative margin of a row cancels its padding, so the touch area reaches further out while
 * the content stays in line with the rest of the sheet. `minWidth: 0` lets a long name shrink and
 * be cut instead of pushing the mark aside.
 */
const createStyles = (colors: Palette) =>
  ({
    row: {
      minHeight: 64,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.sm,
      marginHorizontal: -spacing.sm,
    },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.subtitle, fontWeight: fontWeight.medium, color: colors.textPrimary },
    subtitle: { ...textStyles.footnote, color: colors.textSecondary },
    error: { ...textStyles.footnote, textAlign: 'center', color: colors.errorText, paddingVertical: spacing.md },
  }) as const
