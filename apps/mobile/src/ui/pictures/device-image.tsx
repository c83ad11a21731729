import { Image, type ImageProps } from 'expo-image'
import { useViewUri } from '@/platform/files/view-uri'

/** A picture that lies on this phone. */
export function DeviceImage({ uri, onError, ...props }: Omit<ImageProps, 'source'> & { uri: string }) {
  const address = useViewUri(uri)
  // In a browser an image without an address counts as a broken one.
  const failed = address ? onError : undefined
  return <Image contentFit="cover" {...props} onError={failed} source={address ? { uri: address } : null} />
}
