/** Draws nothing; chooses whether the system's own icons are light or dark. The one mounted last decides. */
export { StatusBar } from 'expo-status-bar'
