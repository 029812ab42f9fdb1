/** A file that is dropped on an embedded page which takes none would open beside the program. */
export function refuseDrops() {
  addEventListener("dragover", (event) => {
    if (parent === window || event.defaultPrevented || !event.dataTransfer) return;
    if (!event.dataTransfer.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  });
}
