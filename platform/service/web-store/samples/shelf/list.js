function button(text, title, press) {
  const made = document.createElement("button");
  made.textContent = text;
  made.title = title;
  made.addEventListener("click", press);
  return made;
}

/** A row for each page: a press on its title opens it, a cross takes it away. */
export function showPages(list, pages, { open, remove, removeTitle }) {
  const rows = pages.map((page) => {
    const row = document.createElement("li");
    row.append(
      button(page.title || page.url, page.url, () => open(page)),
      button("×", removeTitle, () => remove(page)),
    );
    return row;
  });
  list.replaceChildren(...rows);
}

export function showShelf(list, pages) {
  showPages(list, pages, {
    open: ({ url }) => chrome.tabs.create({ url }),
    remove: ({ id }) => chrome.bookmarks.remove(id),
    removeTitle: "Take off the shelf",
  });
}
