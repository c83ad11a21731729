/*
 * Draws the row of controls under a website and switches it between two forms: buttons around the
 * address, or a field to type another one. One nullable state, the typed text, decides which form
 * shows; a second marks text that was refused as an address. Submitting normalises the text and
 * hands it to the caller only if that succeeds. Moving through pages and reloading come in as
 * callbacks, while copying and opening outside are done here.
 */
import { ChevronRight, Ellipsis, ExternalLink } from 'lucide-react-native'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { parseUrl } from '@/lib/parse-url'
import { normalizeBrowserAddress } from '@/lib/website-address'
import { clipboard } from '@/platform/device/clipboard'
import { openUrl } from '@/platform/device/links'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, navigationChrome, radius, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '../buttons/header-glass-button'
import { Touchable } from '../buttons/touchable'
import { NativePullDownMenu } from '../menus/pull-down-menu'
import { ScreenBackButton } from '../navigation/screen-header'
import { Text } from '../text/text'
import { TextInput } from '../text/text-input'

/** The side of each control; a page above them ends that far from the lower edge. */
export const HTML_BROWSER_CONTROL_SIZE = navigationChrome.target

export interface ChromePlacement {
  top: number
  bottom: number
  left: number
  right: number
  /** Nothing around the browser closes it. */
  standalone: boolean
  /**
   * Reached from the menu, and only when `standalone` is set.
   */
  onClose: () => void
}
interface ChromeProps {
  address: string
  title: string | undefined
  chrome: ChromePlacement
  /** How far the keyboard reaches into the browser. */
  bottom: number
  onBack: () => void
  /**
   * Undefined when there is no next page; the button is then left out, not disabled, and the
   * address takes its room.
   */
  onForward: (() => void) | undefined
  reload: () => void
  /**
   * Receives a normalised address, never the raw text from the field.
   */
  open: (url: string) => void
}

/** Below a website: its address, the way through its pages, and out. */
export function WebsitePreviewChrome(props: ChromeProps) {
  const { address, title, chrome, bottom, onBack, onForward, reload, open } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Null means that nobody is editing. An empty string is an emptied field that is still open, so
  // the test must be for null and not for falsiness.
  const [typed, setTyped] = useState<string | null>(null)
  const [isRefused, setRefused] = useState(false)
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  // A URL without a host, such as about:blank, shows its whole address, and so does text that does
  // not parse.
  const host = parseUrl(address)?.host || address
  // Ends editing and drops the typed text. It also runs when the field loses focus, so tapping
  // elsewhere cancels the edit.
  const leave = () => {
    setTyped(null)
    setRefused(false)
  }
  // Refused text returns early with `typed` untouched, so the field stays open under the notice.
  // The field must also keep its focus on submit: a blur would call `leave` and wipe both the text
  // and the notice.
  const submit = () => {
    const url = normalizeBrowserAddress(typed ?? '')
    setRefused(!url)
    if (!url) return
    // Closes the field before the address is opened, so the row is back to its buttons while the
    // page loads.
    leave()
    open(url)
  }
  // Keyed by id, because the menu is given only ids and titles and reports back an id, which finds
  // its action here. Entries appear in this order; when the browser is not standalone, the spread
  // of false adds nothing.
  const choices: Record<string, { title: string; run: () => void }> = {
    reload: { title: t('files.website.reload'), run: reload },
    copy: { title: t('files.website.copyAddress'), run: () => void clipboard.setText(address) },
    ...(chrome.standalone && { close: { title: t('message.attachmentPreview.close'), run: chrome.onClose } }),
  }
  // The row is placed absolutely, so the parent's keyboard padding does not lift it and the
  // keyboard's height is added here: a keyboard of 300 and a `chrome.bottom` of 20 put it 320
  // above the lower edge.
  return (
    <View
      style={[styles.row, { bottom: bottom + chrome.bottom, left: chrome.left, right: chrome.right }]}
      testID="websiteBrowser.chrome"
    >
      {isRefused ? (
        <Text accessibilityLiveRegion="polite" style={styles.notice}>
          {t('files.website.notAnAddress')}
        </Text>
      ) : null}
      {typed === null ? (
        <>
          <ScreenBackButton onPress={onBack} testID="websiteBrowser.back" />
          {onForward ? (
            <HomeHeaderGlassButton accessibilityLabel={t('files.website.forward')} onPress={onForward}>
              <ChevronRight {...icon} />
            </HomeHeaderGlassButton>
          ) : null}
          <Touchable
            accessibilityLabel={`${t('files.website.address')}: ${address}`}
            onPress={() => setTyped(address)}
            style={styles.target}
            testID="websiteBrowser.address"
          >
            <View style={styles.capsule}>
              <Text numberOfLines={1} style={styles.host}>
                {host}
              </Text>
              {title && title !== host ? (
                <Text numberOfLines={1} style={styles.title}>
                  {title}
                </Text>
              ) : null}
            </View>
          </Touchable>
          <HomeHeaderGlassButton
            accessibilityLabel={t('files.website.openOutside')}
            onPress={() => void openUrl(address)}
            testID="websiteBrowser.openOutside"
          >
            <ExternalLink {...icon} />
          </HomeHeaderGlassButton>
          <NativePullDownMenu
            accessibilityLabel={t('message.attachmentPreview.more')}
            actions={Object.entries(choices).map(([id, choice]) => ({ id, title: choice.title }))}
            onAction={(id) => choices[id]?.run()}
            testID="websiteBrowser.more"
          >
            <HomeHeaderGlassButton accessibilityLabel={t('message.attachmentPreview.more')}>
              <Ellipsis {...icon} />
            </HomeHeaderGlassButton>
          </NativePullDownMenu>
        </>
      ) : (
        <TextInput
          accessibilityLabel={t('files.website.address')}
          autoCapitalize="none"
          autoCorrect={false}
          autoFocus
          inputMode="url"
          onBlur={leave}
          onChangeText={(text) => {
            setTyped(text)
            // The first change after a refusal takes the notice away; the text is not judged again
            // until it is submitted.
            setRefused(false)
          }}
          onSubmitEditing={submit}
          returnKeyType="go"
          selectTextOnFocus
          // What is no address stays, to be corrected.
          blurOnSubmit={false}
          style={styles.field}
          testID="websiteBrowser.field"
          value={typed}
        />
      )}
    </View>
  )
}

/**
 * The address button fills the full control height although its capsule is only 36 high, so
 * touches just above or below the capsule still count. When space runs short, a shrink factor of
 * 1000 against 1 takes nearly all of it from the title before the host is cut. The notice is
 * placed absolutely, one control height and a small gap above the row's lower edge, so its coming
 * and going moves none of the controls.
 */
const createStyles = (colors: Palette) =>
  ({
    row: {
      position: 'absolute',
      flexDirection: 'row',
      alignItems: 'center',
      height: HTML_BROWSER_CONTROL_SIZE,
      backgroundColor: colors.surface,
    },
    target: { flex: 1, height: HTML_BROWSER_CONTROL_SIZE, justifyContent: 'center' },
    capsule: {
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.sm,
      height: 36,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    // The host tells whose page this is: the title, which the page chooses, gives way.
    host: { ...textStyles.footnote, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    title: { ...textStyles.footnote, flexShrink: 1000, color: colors.textPrimary },
    field: {
      ...textStyles.bodySmall,
      flex: 1,
      height: 36,
      marginHorizontal: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: 0,
      borderRadius: radius.pill,
      color: colors.textPrimary,
      backgroundColor: colors.surfaceChip,
    },
    notice: {
      ...textStyles.footnote,
      position: 'absolute',
      bottom: HTML_BROWSER_CONTROL_SIZE + spacing.sm,
      alignSelf: 'center',
      left: spacing.lg,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xs,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      overflow: 'hidden',
      color: colors.textPrimary,
      backgroundColor: colors.surfaceElevated,
    },
  }) as const
