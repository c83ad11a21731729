export interface NetworkStateValue {
  online: boolean
  /** Changes when traffic takes another way, as from Wi-Fi to mobile data. */
  kind: 'wifi' | 'cellular' | 'other' | 'none'
}
export interface NetworkStateSource {
  get(): NetworkStateValue
  subscribe(listener: () => void): () => void
}
