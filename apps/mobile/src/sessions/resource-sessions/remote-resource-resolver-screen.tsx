/*
 * Shows how far the search for a resource's conversation has come. The route's texts name the
 * computer and the resource; a supported collection goes on to `Resolver`, where
 * `useResourceResolver` does the work and hands back what is to be told. This part only draws that
 * state and offers the retry.
 */
import { Redirect } from 'expo-router'
import { ScrollView, View } from 'react-native'
import { SafeAreaView } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { isMobileRemoteCollectionSupported } from '@/resources/remote-collection-rows'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { useRouteText } from '@/ui/navigation/use-route-text'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { useResourceResolver } from './use-resource-resolver'

/** On the way to the conversation of something that a computer lists. */
export function RemoteResourceResolverScreen() {
  const textOf = useRouteText()
  const collectionId = textOf('collectionId')
  // Decided before `Resolver` is mounted, so its hook never starts for a collection that the app
  // can't show.
  if (!isMobileRemoteCollectionSupported(collectionId)) return <Redirect href="/devices" />
  return (
    <Resolver
      host={{ deviceId: textOf('deviceId'), deviceName: textOf('deviceName') }}
      resourceRef={{ collectionId, kind: textOf('resourceKind'), id: textOf('resourceId') }}
      title={textOf('title')}
    />
  )
}

/**
 * The types are taken from the hook's own parameters, so a change there is noticed here by the
 * type checker.
 */
interface ResolverProps {
  host: Parameters<typeof useResourceResolver>[0]
  resourceRef: Parameters<typeof useResourceResolver>[1]
  title: string
}

function Resolver({ host, resourceRef, title }: ResolverProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const onBack = useGuardedBack()
  // A notice, or the stage 'failed', takes the waiting placeholder away; any other stage stands
  // above it. With the stage 'skills' and no notice, for example, both the stage's text and the
  // placeholder are seen. The retry button needs the stage 'failed' and a `retryInvitation`, and
  // is shut while `retrying` is 'busy'.
  const { notice, stage, retrying, retryInvitation } = useResourceResolver(host, resourceRef)
  return (
    <SafeAreaView style={styles.screen} testID="remoteResource.resolver">
      <SimpleStackHeader onBack={onBack} title={title || t('devices.resources.titleFallback')} />
      <ScrollView contentContainerStyle={styles.content}>
        {notice ? (
          <Text accessibilityRole="alert" style={styles.text} testID="remoteResource.notice">
            {notice}
          </Text>
        ) : null}
        {stage ? (
          <Text accessibilityLiveRegion="polite" style={styles.text} testID="remoteResource.stage">
            {t(`devices.resources.setup.${stage}`)}
          </Text>
        ) : null}
        {notice || stage === 'failed' ? null : <RemoteListSyncingPlaceholder />}
        {retrying === 'failed' ? <Text style={styles.text}>{t('devices.companions.actionFailed')}</Text> : null}
        {stage === 'failed' && retryInvitation ? (
          <View>
            <MainWindowActionButton
              action={{
                ...{ label: t('devices.resources.retry'), busy: retrying === 'busy', disabled: retrying === 'busy' },
                ...{ onPress: () => void retryInvitation(), testID: 'remoteResource.retry' },
              }}
            />
          </View>
        ) : null}
      </ScrollView>
    </SafeAreaView>
  )
}

/**
 * `flexGrow` lets short content fill the scroll view, so that it can be centred, while longer
 * content still scrolls. `as const` keeps words such as 'center' from widening to plain strings,
 * which the style types don't take.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.lg, padding: spacing.xxl },
    text: { ...textStyles.body, color: colors.textPrimary, textAlign: 'center' },
  }) as const
