/** Most websites refuse to stand in the frame of another page. */
export const framesWebsites: boolean = false
