/**
 * Keeps the notes in the extension's local storage, saving at each input, and leads back to the
 * shelf's panel.
 */
const field = document.querySelector("#notes");

chrome.storage.local.get({ notes: "" }).then(({ notes }) => {
  field.value = notes;
});
field.addEventListener("input", () => chrome.storage.local.set({ notes: field.value }));
document.querySelector("#shelf").addEventListener("click", () => {
  chrome.sidePanel.setOptions({ path: "panel.html" });
});
