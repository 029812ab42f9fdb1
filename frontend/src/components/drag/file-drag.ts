/** Whether files of another program are dragged. */
export function hasFileDrag({ types }: Pick<DataTransfer, "types">): boolean {
  return types.includes("Files");
}
