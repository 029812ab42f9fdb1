/** Copies of extensions are made anew when it changes. */
export const getRuntimeVersion = () => "1";
