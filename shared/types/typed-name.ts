/** Where the names of things end that people name. Every member's lists show them, at every start. */
export const maxNameLength = 200;
