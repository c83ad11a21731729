/*
 * Fills the lower half of a folded phone with the controls that the stored skin calls for, and
 * lets somebody switch between them. The skin is read from a persisted choice, so a change made in
 * any of the three layouts goes through the same handler and comes back as a new render. Keys and
 * clipboard actions come from the shared desktop actions, while touchpad commands go straight to
 * the viewer.
 */
import { ClipboardList } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { FoldDesktopDeck } from '../fold/fold-deck'
import { FoldDesktopKeyboard } from '../fold/fold-keyboard'
import { FoldDesktopSkinSwitch } from '../fold/skin-switch'
import { type FoldSkin, isDeviceSkin } from '../fold/skins'
import { FoldTouchpad } from '../fold/touchpad'
import { foldSkinChoice } from '../preferences/stored-choices'
import { useDesktopSession } from './session-context'
import { useDesktopActions } from './use-desktop-actions'

/**
 * Kept outside the component so that the controls get the same object on each render.
 */
const NO_INSETS = { top: 0, bottom: 0, left: 0, right: 0 }

/** The lower half of a half-folded phone: a keyboard, a touchpad or a whole small computer. */
export function FoldControls() {
  const { send, show, isInputAllowed } = useDesktopSession()
  const { keys, transferClipboard } = useDesktopActions()
  const skin = useStore(foldSkinChoice)
  // Input is released before the skin changes, because the controls that hold a key or button down
  // may be gone before they can let go of it.
  const change = (next: FoldSkin) => {
    send({ type: 'releaseInput' })
    void foldSkinChoice.set(next)
  }
  // Device skins are tested first and bring their own switch through onChange. The keyboard gets
  // it as onSkinChange, and whatever skin is left shows the touchpad with a separate switch above
  // it.
  return (
    <View style={{ flex: 1, minHeight: 0 }} testID="remoteDesktop.foldControls">
      {isDeviceSkin(skin) ? (
        <FoldDesktopDeck keys={keys} skin={skin} onChange={change} safeInsets={NO_INSETS} />
      ) : skin === 'keyboard' ? (
        <FoldDesktopKeyboard
          keys={{ ...keys, onInputMethod: () => show('inputMethod') }}
          skin={skin}
          onSkinChange={change}
          onOperations={() => show('operations')}
          clipboard={<ClipboardMenu key="clipboard" onChoose={transferClipboard} />}
          safeInsets={NO_INSETS}
        />
      ) : (
        <>
          <FoldDesktopSkinSwitch skin={skin} onChange={change} />
          <FoldTouchpad send={send} enabled={isInputAllowed} />
        </>
      )}
    </View>
  )
}

/**
 * The menu reports a plain id, which is narrowed again before it is passed on: "copy" stays copy
 * and anything else counts as paste. The button inside is only the menu's anchor, which is why its
 * own press does nothing.
 */
function ClipboardMenu({ onChoose }: { onChoose: (action: 'copy' | 'paste') => void }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  return (
    <NativePullDownMenu
      accessibilityLabel={t('remoteDesktop.clipboard')}
      actions={(['copy', 'paste'] as const).map((id) => ({ id, title: t(`remoteDesktop.${id}`) }))}
      onAction={(id) => onChoose(id === 'copy' ? 'copy' : 'paste')}
      testID="remoteDesktop.foldClipboard"
    >
      <HomeHeaderGlassButton accessibilityLabel={t('remoteDesktop.clipboard')} size={36} onPress={() => undefined}>
        <ClipboardList size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </HomeHeaderGlassButton>
    </NativePullDownMenu>
  )
}
