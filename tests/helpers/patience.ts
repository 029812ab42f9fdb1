/** How long a test waits for what the program is about to show: a busy machine takes its time. */
export const patienceMs = 40_000;
