/** Whether a computer is there: null while the phone is not connected or nobody has said. */
export const remoteResourceConnectionState = (status: string, presence: boolean | undefined): boolean | null =>
  status === 'online' ? (presence ?? null) : null
