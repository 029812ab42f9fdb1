/*
 * Lists the kept pages in the side panel, and does so anew when the search text or a bookmark
 * changes.
 */
import { showShelf } from "./list.js";
import { keptPages, onShelfChanged } from "./shelf.js";

const search = document.querySelector("#search");

async function list() {
  showShelf(document.querySelector("#shelf"), await keptPages(search.value));
}

search.addEventListener("input", list);
document.querySelector("#notes").addEventListener("click", () => {
  chrome.sidePanel.setOptions({ path: "notes.html" });
});
onShelfChanged(list);
list();
