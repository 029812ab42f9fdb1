/** As high as the address field. */
export const suggestionRowHeight = 30;
