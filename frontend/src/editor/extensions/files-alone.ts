/**
 * The files that are given without words. Programs also give a picture of what they give as text, such as the cells of a
 * spreadsheet, and a browser the markup of a picture.
 */
export function filesAlone(data: DataTransfer | null): File[] {
  const files = [...(data?.files ?? [])];
  if (!data || files.length === 0) return [];
  const markup = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
  return markup.body.textContent.trim() ? [] : files;
}
