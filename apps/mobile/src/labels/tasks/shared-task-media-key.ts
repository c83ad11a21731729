const SHARED_TASK_MEDIA_PREFIX = 'zephyn/device-link/shared-task/'

/** Media of shared tasks live with the official service, whatever relay the phone uses. */
export function isSharedTaskMediaKey(key: string): boolean {
  return key.startsWith(SHARED_TASK_MEDIA_PREFIX)
}
