import "./style.css";

const heading = "Board";

document.body.innerHTML = `
  <main>
    <h1>${heading}</h1>
    <form>
      <input name="entry" placeholder="Add to the list" autocomplete="off" required>
      <button>Add</button>
    </form>
    <ul></ul>
  </main>`;

const form = document.querySelector("form") as HTMLFormElement;

form.addEventListener("submit", (event) => {
  event.preventDefault();
  const item = document.createElement("li");
  item.textContent = String(new FormData(form).get("entry"));
  document.querySelector("ul")?.append(item);
  form.reset();
});
