/** Selects what a user types in. */
export const textFields = 'input, textarea, [contenteditable]:not([contenteditable="false"])';
