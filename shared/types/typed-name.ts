/** Where the names of things end that people name. Every member's lists show them, at every start. */
export const MAX_NAME_LENGTH = 200;
