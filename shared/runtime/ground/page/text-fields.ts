/** Selects what a user types in. */
export const textFields = 'input, textarea, [contenteditable]:not([contenteditable="false"])';

/** The same, and each frame in which that may be. The page there tells when none of its fields has the caret. */
export const writtenPlaces = `${textFields}, iframe:not([data-without-caret])`;
