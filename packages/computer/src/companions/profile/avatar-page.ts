/*
 * Builds the page on which a companion gets its picture, either a drawn portrait, named by its
 * position in the list, or an image of its own as base64. Saving puts the kept image on the mate
 * and the choice into the profile, where one kind of choice clears the other.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { Refusal } from '../../refusal.ts'
import type { ProfilePage } from './page.ts'
import { type PageDesk, words } from './page-desk.ts'
import { PORTRAITS } from './portraits.ts'

export function avatarPage({ profile, change, changeMate, desktop }: PageDesk): ProfilePage {
  const { portrait, picture } = profile
  return {
    ...{ display: { title: words('Picture', '头像') }, revision: String(profile.revision) },
    panels: [
      {
        id: 'avatar',
        more: { portraits: PORTRAITS.map((png, at) => ({ value: String(at), uri: `data:image/png;base64,${png}` })) },
        form: {
          label: words('Save', '保存'),
          fields: [
            { id: 'portrait', label: words('Drawn for the garden', '花园画像'), kind: 'text' },
            { id: 'avatarImageBase64', label: words('Another picture', '其他图片'), kind: 'text' },
          ],
          values: { portrait, avatarImageBase64: picture },
          async run({ portrait: chosen, avatarImageBase64: own }) {
            // An image of its own wins if both are sent; an empty text counts as none, and the
            // portrait is used.
            const isOwn = typeof own === 'string' && own !== ''
            const bytes = decodeBase64(isOwn ? own : PORTRAITS[Number(chosen)])
            if (!bytes) throw new Refusal('INVALID_PARAMS', 'This is no picture')
            // The image is kept before the mate or the profile changes, so if that fails, both
            // stay as they were.
            changeMate({ picture: await desktop.blobs.keep(bytes, isOwn ? 'face.jpg' : 'face.png') })
            change(isOwn ? { picture: own, portrait: '' } : { picture: '', portrait: String(chosen) })
            return undefined
          },
        },
      },
    ],
  }
}
