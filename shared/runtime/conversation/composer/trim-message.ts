/** The text of a message as it is sent. A table keeps the tabs at its start, which stand for empty cells. */
export const trimMessage = (text: string) => text.trimEnd().replace(/^[^\S\t]+/, "");
