/*
 * Shows the address of a plugin's intent in a modal, in one of three ways. An address that
 * localPreviewAddress accepts is loaded file by file through `read`, without the phone visiting it
 * itself. Another address opens in the built-in website browser where the platform can frame
 * websites, and elsewhere is offered behind a button that opens it outside. Closing by the header,
 * by the browser or by the system's back request all lead to the same onClose.
 */
import { useMemo, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { normalizeBrowserAddress } from '@/lib/website-address'
import { openUrl } from '@/platform/device/links'
import { framesWebsites } from '@/platform/views/framed-websites'
import { Modal } from '@/platform/views/modal'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'
import { Spinner } from '@/ui/notices/spinner'
import { PageOfFiles } from '@/ui/page-of-files/page-of-files'
import { Text } from '@/ui/text/text'
import { HtmlWebsiteBrowser } from '@/ui/website-browser/html-website-browser'
import type { CardIntentProps } from '../../cards/card-intents'
import { createPreviewFiles, localPreviewAddress } from './preview-files'

const BELOW_CONTROLS = { top: 0, bottom: 44, left: 0, right: 0 }
const CHROME = { top: 0, bottom: 0, left: 0, right: 0, standalone: true }

/** A page that a plugin serves: from its computer's own address, or from the net. */
export function PluginPreview({ intent, onClose, read }: CardIntentProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { top, bottom } = useSafeAreaInsets()
  // The intent's url is read as text first; when that yields nothing, an empty address lets the
  // code below work with a string throughout.
  const address = readText(intent.url) ?? ''
  // Kept while the address stays the same, because LocalPage builds its reader from this object: a
  // new one at each render would mean a new reader each time.
  const local = useMemo(() => localPreviewAddress(address), [address])
  // The browser gets the same visit object until the address changes. There is no snapshot to wait
  // for here, so snapshotClosed is resolved from the start.
  const visit = useMemo(() => ({ url: address, snapshotClosed: Promise.resolve() }), [address])
  return (
    <Modal visible animationType="fade" onRequestClose={onClose}>
      <View style={[styles.screen, { paddingTop: top, paddingBottom: bottom }]} testID="plugins.preview">
        <View style={styles.header}>
          <Text numberOfLines={1} accessibilityRole="header" style={styles.title}>
            {intent.wispName}
          </Text>
          <MainWindowActionButton
            density="compact"
            action={{ label: t('plugins.returnToPlugin'), onPress: onClose, testID: 'plugins.preview.close' }}
          />
        </View>
        {local ? (
          <LocalPage intentId={intent.id} local={local} read={read} />
        ) : !framesWebsites ? (
          <PageOfItsOwn address={address} />
        ) : (
          <HtmlWebsiteBrowser
            visit={visit}
            insets={BELOW_CONTROLS}
            chrome={{ ...CHROME, onClose }}
            onReturn={onClose}
          />
        )}
      </View>
    </Modal>
  )
}

/** A browser opens another page only for a tap. */
function PageOfItsOwn({ address }: { address: string }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // If the address can't be normalized, the title reports the failure and the button is left out.
  // The text shows the address as it was given, while the button opens the normalized form.
  const url = normalizeBrowserAddress(address)
  return (
    <View style={styles.leading}>
      <MainWindowEmptyState
        centered
        title={t(url ? 'plugins.externalTitle' : 'plugins.previewFailed')}
        copy={address}
      />
      {url ? (
        <MainWindowActionButton
          action={{
            ...{ label: t('plugins.open'), tone: 'primary', testID: 'plugins.preview.open' },
            onPress: () => void openUrl(url),
          }}
        />
      ) : null}
    </View>
  )
}

/**
 * `local` can't be null here: the parent mounts this component only after testing it.
 */
interface LocalPageProps {
  intentId: string
  local: NonNullable<ReturnType<typeof localPreviewAddress>>
  read: CardIntentProps['read']
}

function LocalPage({ intentId, local, read }: LocalPageProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // Goes from 'loading' to 'shown' or 'failed'. An error after the page was shown also leads to
  // 'failed', which takes the page away and changes the hint; nothing in this component leads back
  // from there.
  const [state, setState] = useState<'loading' | 'shown' | 'failed'>('loading')
  // Each request names the intent it belongs to. The revision is added only when there is one:
  // without it the arguments are intentId, url and offset, with no revision key at all. The test
  // is against undefined, so a revision of 0 would still be sent.
  const readFile = useMemo(
    () =>
      createPreviewFiles(local, (url, offset, revision) =>
        read('preview:fetch', { intentId, url, offset, ...(revision !== undefined && { revision }) }),
      ),
    [local, read, intentId],
  )
  // The page is mounted while still loading, since it must run to report that it is shown. The
  // spinner lies over it until then and lets touches through.
  return (
    <>
      <Text style={styles.hint}>{t(state === 'failed' ? 'plugins.previewFailed' : 'plugins.computerPreview')}</Text>
      <View style={styles.page}>
        {state !== 'failed' ? (
          <PageOfFiles
            keepsQueries
            entry={local.entry}
            aliases={[`${local.url.origin}/`]}
            readFile={readFile}
            onShown={() => setState('shown')}
            onError={() => setState('failed')}
            style={{ flex: 1 }}
            testID="plugins.preview.page"
          />
        ) : null}
        {state === 'loading' ? (
          <View pointerEvents="none" style={styles.waiting}>
            <Spinner />
          </View>
        ) : null}
      </View>
    </>
  )
}

/**
 * `waiting` has an opaque background, so that a half-loaded page and its white ground don't show
 * through behind the spinner.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    header: {
      minHeight: 52,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    title: { ...textStyles.body, flex: 1, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    hint: {
      ...textStyles.footnote,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
      color: colors.textSecondary,
    },
    leading: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.lg, padding: spacing.lg },
    // Pages that set no colours expect paper.
    page: { flex: 1, backgroundColor: '#ffffff' },
    waiting: {
      ...StyleSheet.absoluteFill,
      alignItems: 'center',
      justifyContent: 'center',
      backgroundColor: colors.surface,
    },
  }) as const
