import { readMobileSkeinDirectory, writeMobileSkeinDirectory } from '@/device-link/skein/directory-cache'
import type { SkeinEnrollment } from '@/device-link/skein/identity/enrollment'
import { ensureMobileSkeinIdentity } from '@/device-link/skein/identity/identity'

/** Takes this phone into the network and reads who else is there, before anything depends on it. */
export async function prepareSkeinNetwork(enrollment: SkeinEnrollment): Promise<void> {
  const identity = await ensureMobileSkeinIdentity(enrollment)
  try {
    await writeMobileSkeinDirectory(identity, await identity.api.directory())
  } catch (error) {
    // Who was there last time is enough to begin with.
    if (!(await readMobileSkeinDirectory(identity))) throw error
  }
}
