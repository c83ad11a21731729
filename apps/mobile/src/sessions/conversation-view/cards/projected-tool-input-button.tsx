/*
 * Loads a tool's input on demand and opens it as a text payload. One state drives the label, the
 * spinner and whether the button is disabled, and a counter makes sure that an answer is used only
 * while it is still wanted.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { buildTextPayload } from '../../presentation/messages/message-payload'
import type { MobileToolInputProjection } from '../../presentation/tools/tool-input-projection'
import { MessageContentOpenButton } from '../payload/content-open-button'
import type { MessageRowActions } from '../row-actions'

interface ProjectedToolInputButtonProps {
  actions: MessageRowActions
  projection: MobileToolInputProjection
}
/**
 * After a failure the same button offers to try again, so no separate control is needed.
 */
const LABEL = { idle: 'viewToolInput', loading: 'loadingToolInput', error: 'retryToolInput' }

/** Fetches an input that was too large to come with its message. */
export function ProjectedToolInputButton({ actions, projection }: ProjectedToolInputButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [state, setState] = useState<keyof typeof LABEL>('idle')
  // A ref, as it must be readable after an await and should not cause a render.
  const request = useRef(0)
  // Unmounting moves the counter on. If request 1 is still under way, the counter becomes 2, and
  // its late answer neither sets state nor opens a payload.
  useEffect(
    () => () => {
      request.current++
    },
    [],
  )
  const { onLoadToolInput, onOpenPayload } = actions
  const load = async () => {
    // Both handlers are needed before anything is fetched, since an input that cannot be opened
    // would be loaded for nothing.
    if (state === 'loading' || !onLoadToolInput || !onOpenPayload) return
    const mine = ++request.current
    setState('loading')
    // A rejected promise is treated like an empty answer: both end in the error state.
    const loaded = await onLoadToolInput(projection).catch(() => null)
    if (request.current !== mine) return
    // The state returns to idle before the payload opens, so the button can be used again
    // afterwards; the loaded input is not kept, and another press fetches it anew.
    setState(loaded ? 'idle' : 'error')
    if (!loaded) return
    onOpenPayload(buildTextPayload(t('message.renderer.toolInputTitle', { label: loaded.toolName }), loaded.body))
  }
  const label = t(`message.renderer.${LABEL[state]}`)
  return (
    <MessageContentOpenButton
      accessibilityLabel={label}
      disabled={state === 'loading'}
      onPress={load}
      style={styles.button}
      testID="message.toolInputPayloadButton"
    >
      {state === 'loading' ? <Spinner size={iconSize.sm} color={colors.textTertiary} /> : null}
      <Text style={styles.label}>{label}</Text>
    </MessageContentOpenButton>
  )
}

const createStyles = (colors: Palette) =>
  ({
    button: { flexDirection: 'row', alignItems: 'center', gap: 8, alignSelf: 'flex-start' },
    label: { ...textStyles.footnote, color: colors.cta },
  }) as const
