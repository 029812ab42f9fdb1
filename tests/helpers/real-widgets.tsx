import { registerRichText } from "@lexical/rich-text";
import flatpickr from "flatpickr";
import style from "flatpickr/dist/flatpickr.min.css";
import { $getRoot, createEditor as createLexical } from "lexical";
import { createRoot } from "react-dom/client";
import Select from "react-select";
import { createEditor as createSlate, Node } from "slate";
import { Editable, Slate, withReact } from "slate-react";

// A page with editors and fields as most sites have them. `held` tells what each of them holds itself, which is what a site
// saves: what shows in the page may differ.

const lexical = createLexical({ namespace: "page", onError: console.error });
const slate = withReact(createSlate());
let way = "";
let day: flatpickr.Instance;

const held = {
  lexical: () =>
    lexical.read(() =>
      $getRoot()
        .getChildren()
        .map((line) => line.getTextContent()),
    ),
  slate: () => slate.children.map((line) => Node.string(line)),
  way: () => way,
  day: () => day.selectedDates.map((date) => date.toDateString()).join(),
};
Object.assign(globalThis, { held });

document.head.append(Object.assign(document.createElement("style"), { textContent: style }));
const ways = ["by bus", "by boat"].map((label) => ({ label, value: label }));
createRoot(document.querySelector("main") as HTMLElement).render(
  <>
    <div ref={(box) => lexical.setRootElement(box)} contentEditable title="Lexical" />
    <Slate editor={slate} initialValue={[{ children: [{ text: "" }] }]}>
      <Editable aria-label="Slate" />
    </Slate>
    <Select
      aria-label="Way"
      options={ways}
      onChange={(chosen) => {
        way = chosen?.value ?? "";
      }}
    />
    {["Day", "Name", "Town"].map((name) => (
      <label key={name} style={{ display: "block" }}>
        {name}
        <br />
        <input
          ref={(field) => {
            if (field && name === "Day") day = flatpickr(field, { allowInput: true });
          }}
        />
      </label>
    ))}
    <label>
      <input type="checkbox" /> Terms
    </label>
  </>,
);
registerRichText(lexical);
