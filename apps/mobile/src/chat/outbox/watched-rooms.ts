const watched = new Map<string, number>()

/** Rooms that are before the user: what was sent there goes once the screen has read it back. */
export function noteWatchedRoom(roomId: string): () => void {
  watched.set(roomId, (watched.get(roomId) ?? 0) + 1)
  return () => {
    const left = (watched.get(roomId) ?? 1) - 1
    if (left > 0) watched.set(roomId, left)
    else watched.delete(roomId)
  }
}
export const isRoomWatched = (roomId: string): boolean => watched.has(roomId)
