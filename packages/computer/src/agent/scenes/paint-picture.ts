/*
 * Paints a plant as an SVG and reports its delivery as failed, although the picture is stored. The
 * digest of the picture ties the two together: it names the stored file and stands in the result
 * of the step, so the picture can be found later.
 */
import { utf8Bytes } from 'tamber-shared/base64url'
import { digestOf } from 'tamber-shared/digest'
import type { Scene } from '../scene.ts'

/** A plant with as many leaves as the project has files. */
function plant(leaves: number): string {
  // Even leaves point right and odd ones left, each 22 higher than the one before: the first
  // starts at 250, the second at 228.
  const leaf = (at: number) => {
    const side = at % 2 === 0 ? 1 : -1
    const y = 250 - at * 22
    return `<path d="M160 ${y}q${side * 30} -40 ${side * 90} -30q${side * -30} 40 ${side * -90} 30" fill="#2f7d55"/>`
  }
  // The stem ends one leaf's distance above the last leaf; with nine leaves it reaches up to 52.
  const stem = `<path d="M160 290V${250 - leaves * 22}" stroke="#55505a" stroke-width="5"/>`
  const shapes = [stem, ...Array.from({ length: leaves }, (_, at) => leaf(at))].join('')
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 300"><rect width="100%" height="100%" fill="#fff"/>${shapes}</svg>\n`
}

export const paintPicture: Scene = {
  words: /\bpaint\b/i,
  about: '"paint"           it paints a picture that does not arrive until it is asked for again',
  async play(turn) {
    const { files, blobs } = turn.desktop
    // More than nine leaves would outgrow the picture: with twelve the stem would end at -14,
    // above the upper edge.
    const picture = utf8Bytes(plant(Math.min(9, (await files.files(turn.folder)).length)))
    const id = digestOf(picture)
    // Stored before the step reports the id, so that the id already leads to a picture when
    // somebody asks for it.
    await blobs.write(`${id}.svg`, picture)
    const undelivered = { kind: 'generation', native_image_delivery: { state: 'failed', id } }
    await turn.use('image_generation', { prompt: turn.request }, async () => JSON.stringify(undelivered))
    turn.charge({ amount: 1.2, currency: 'CNY', approximate: false, kind: 'actual-cost' })
    await turn.say('The picture is painted, but it got lost on its way to you. Open the step to fetch it.', {
      isLast: true,
    })
  },
}
