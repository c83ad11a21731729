/** What the platform says of the phone's own network: "NONE" without one, "UNKNOWN" when it cannot tell. */
export interface NetworkNotice {
  type?: string | null
  isConnected?: boolean | null
  isInternetReachable?: boolean | null
}
export interface NetworkStateSource {
  /** Changes that happen while the app sleeps are told to nobody: whoever returns asks. */
  read(): Promise<NetworkNotice>
  subscribe(listener: (notice: NetworkNotice) => void): () => void
}
