/*
 * Offers the app's own portraits as tiles, followed by a tile that takes a photo from the phone.
 * The value is the picture itself as Base64, held by the parent; only the progress of an upload is
 * kept here. A photo is picked, prepared to a small JPEG and then reported through `onChange`,
 * just like a press on one of the other tiles.
 */
import { ImagePlus } from 'lucide-react-native'
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useIsShown } from '@/lib/use-is-shown'
import { pickPhotos } from '@/platform/files/pickers'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { PortraitTile, PortraitTiles } from './portrait-tile'
import { COMPANION_PORTRAITS, portraitUri } from './portraits'
import { preparePortrait } from './prepare-portrait'

interface PickerProps {
  value: string
  onChange(value: string): void
  disabled?: boolean
  label?: string
}

/** A companion's picture: one that comes with the app, or one of the phone's. */
export function CompanionPortraitPicker({ value, onChange, disabled = false, label }: PickerProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // "failed" stays, with its note, until the next attempt sets "running" again.
  const [upload, setUpload] = useState<'none' | 'running' | 'failed'>('none')
  const isShown = useIsShown()
  // A picture that isn't among the app's own counts as the user's and is shown in the last tile.
  // An empty value is no picture, so that tile then shows its icon.
  const isOwn = value !== '' && !COMPANION_PORTRAITS.includes(value)
  // While an upload runs the tiles are off; otherwise a portrait pressed meanwhile would be
  // replaced when the upload ends.
  const isOff = disabled || upload === 'running'

  const pickOwn = async () => {
    setUpload('running')
    const end = await pickPhotos({ square: true })
      .then(async (picked) => {
        // Any outcome but "picked" leaves `photo` undefined: nothing changes, and the state
        // returns to "none" without an error.
        const photo = picked.outcome === 'picked' ? picked.files[0] : undefined
        const portrait = photo && (await preparePortrait(photo.uri))
        // Picking and preparing take time, so the picker may be gone by now; a late picture must
        // not change the form then.
        if (portrait && isShown()) onChange(portrait)
        return 'none' as const
      })
      .catch(() => 'failed' as const)
    // Failures, such as a picture that stays too large at the lowest quality, have become the
    // value "failed" by here, so the caller can drop the promise.
    if (isShown()) setUpload(end)
  }
  return (
    <>
      <PortraitTiles label={label ?? t('devices.companionProfile.uploadAvatar')}>
        {COMPANION_PORTRAITS.map((portrait, at) => (
          <PortraitTile
            key={portrait}
            label={t('devices.companionProfile.portraitNumber', { number: at + 1 })}
            uri={portraitUri(portrait)}
            isChosen={value === portrait}
            disabled={isOff}
            onPress={() => onChange(portrait)}
            testID={`companion.portrait.${at + 1}`}
          />
        ))}
        <PortraitTile
          label={t('devices.companionProfile.uploadAvatar')}
          uri={isOwn ? portraitUri(value) : undefined}
          icon={<ImagePlus size={iconSize.xl} strokeWidth={iconStroke.regular} color={colors.textPrimary} />}
          isChosen={isOwn}
          disabled={isOff}
          onPress={() => void pickOwn()}
          testID="companion.portrait.upload"
        />
      </PortraitTiles>
      {upload === 'running' ? <ContextSheetNote text={t('devices.resources.loading')} /> : null}
      {upload === 'failed' ? <ContextSheetNote tone="error" text={t('devices.companionProfile.avatarFailed')} /> : null}
    </>
  )
}
