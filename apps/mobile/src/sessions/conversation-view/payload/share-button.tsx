/*
 * Draws a square icon button that runs the given `share` function and blocks itself until that has
 * settled. Callers need not handle a rejection, as it ends here in an alert.
 */
import { Share2 } from 'lucide-react-native'
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'

interface ShareButtonProps {
  share: () => Promise<void>
  size: number
  testID: string
}

/** Hands something to another app, and says when that failed. */
export function ShareButton({ share, size, testID }: ShareButtonProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const [busy, setBusy] = useState(false)
  // `share` is awaited inside the try, so a synchronous throw and a rejected promise are treated
  // alike.
  const press = async () => {
    setBusy(true)
    try {
      await share()
    } catch {
      // The reason is dropped: whatever went wrong, the same title and message are shown.
      showAlert({ title: t('session.screen.shareFailedTitle'), message: t('session.screen.shareUnsupported') })
    } finally {
      // Runs after success and failure alike; without it a failed share would leave the button
      // disabled.
      setBusy(false)
    }
  }
  return (
    <Touchable
      accessibilityLabel={t('files.browser.exportShare')}
      accessibilityState={{ busy }}
      disabled={busy}
      hitSlop={4}
      onPress={press}
      style={{ width: size, height: size, alignItems: 'center', justifyContent: 'center' }}
      testID={testID}
    >
      <Share2 size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </Touchable>
  )
}
