import { addressForView } from '../network/plain-http'

/** The address under which an image view can show a file of the phone, or null while that is being found out. */
export const useViewUri = (uri: string | null | undefined): string | null => (uri ? addressForView(uri) : null)
