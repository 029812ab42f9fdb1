/** Above the commit dialog. */
export const questionZIndex = 4100;
