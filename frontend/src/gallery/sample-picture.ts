/**
 * Builds a gradient picture as a data URL, encoded because a bare # would cut it short.
 */
export const samplePicture = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="960" height="540"><linearGradient id="g"><stop stop-color="#2563eb"/><stop offset="1" stop-color="#f97316"/></linearGradient><rect width="960" height="540" fill="url(#g)"/></svg>',
)}`;
