/** Among the computers or skills of an agent it names none. Without any entry the agent has all of them. */
export const noneOfThem = "none";
