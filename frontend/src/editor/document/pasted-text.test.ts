import { getSchema } from "@tiptap/core";
import { expect, test } from "vitest";
import { documentNodes } from "./markdown/document-nodes.ts";
import { MarkdownDocument } from "./markdown/markdown-document.ts";
import { readPastedText } from "./pasted-text.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

const schema = getSchema([...documentNodes, TaskItemWithCheckbox.configure({ nested: true })]);

const prose = `This is a [core module](https://example.com/docs) of an editor that is made of
many of them, and so are all others that you can find beside it.`;

/** As it is written, where that is not as it came. */
test.each([
  [
    "Anna Smith\r\nMain Street 5\r\n\r\nSee __init__\r\n",
    "Anna Smith\\\nMain Street 5\n\nSee \\_\\_init\\_\\_",
  ],
  ["$ git status -sb\n## main\n?? __init__", "```\n$ git status -sb\n## main\n?? __init__\n```"],
  ['"Well," she said.\n$5 a day\n@anna', '"Well," she said.\\\n$5 a day\\\n@anna'],
  [
    "The Seller shall\na) hand over all keys;\nb) pay;\n(ii) leave.",
    "The Seller shall\\\na) hand over all keys;\\\nb) pay;\\\n(ii) leave.",
  ],
  [
    'הצדדים מסכימים:\n(א) הספק ימסור;\nб) заказчик платит;\na. the Buyer pays;\n(A) "Goods" means tea;',
    'הצדדים מסכימים:\\\n(א) הספק ימסור;\\\nб) заказчик платит;\\\na. the Buyer pays;\\\n(A) "Goods" means tea;',
  ],
  ["Buy:\n•\tMilk\n1.\tBread", "Buy:\\\n•\tMilk\\\n1\\.\tBread"],
  ["int size;\nreturn;", "```\nint size;\nreturn;\n```"],
  [
    "drop table old;\nselect name, age from people;",
    "```\ndrop table old;\nselect name, age from people;\n```",
  ],
  ["using std::abs;\nusing std::div;", "```\nusing std::abs;\nusing std::div;\n```"],
  ["Duties:\n- hand over keys;\n- pay;", null],
  ["gun = Waffe, Pistole (ugs.)\nanna: see you!", "gun = Waffe, Pistole (ugs.)\\\nanna: see you!"],
  ["NAME=anna\nx = y.name", "```\nNAME=anna\nx = y.name\n```"],
  ["Who: Anna\nWhen: 5 * 3 * 2", "Who: Anna\\\nWhen: 5 * 3 * 2"],
  ['if __name__ == "__main__":\n    main()\n', '```\nif __name__ == "__main__":\n    main()\n```'],
  ["# Settings\n# of a server\nport = 5\n", "```\n# Settings\n# of a server\nport = 5\n```"],
  [
    "total 8\n-rw-r--r--   1 anna anna     48 a.txt",
    "```\ntotal 8\n-rw-r--r--   1 anna anna     48 a.txt\n```",
  ],
  [
    "[eval]:1\nnull.x\n     ^\n\nTypeError: null",
    "```\n[eval]:1\nnull.x\n     ^\n\nTypeError: null\n```",
  ],
  ["## Plan\n\n- [ ] one\n- **two**\n\n```js\nf(__name__);\n```", null],
  [
    "Dear Ben,\nsee the *list*:\n\n- one\n- two\n\nBest,\nAnna",
    "Dear Ben,\\\nsee the *list*:\n\n- one\n- two\n\nBest,\\\nAnna",
  ],
  [prose, null],
  [
    "\u3000春が来た。 \n\u3000夏も来た。\n\n\u3000秋",
    "\u3000春が来た。\\\n\u3000夏も来た。\n\n\u3000秋",
  ],
  ["a) Rent\nb) Power", "a) Rent\\\nb) Power"],
  ["M. Smith\n", "M. Smith"],
  ["1. Call f()\n2. Wait;", null],
  ["Dates:\n\n3. March\n10. March\n1. April", "Dates:\n\n3\\. March\\\n10. March\\\n1\\. April"],
  ["Dates:\n\n4. März\n5. März", "Dates:\n\n4\\. März\\\n5. März"],
  ["3. a\n   - b\n10. c", "3\\. a\n   - b\n\n10\\. c"],
])("pastes %j as what it is", (text, written) => {
  const { content } = readPastedText(schema, text);
  expect(new MarkdownDocument(schema).write(schema.node("doc", null, content))).toBe(
    written ?? text,
  );
});

test("a built script, all in one line, keeps nobody waiting", () => {
  const start = performance.now();
  expect(readPastedText(schema, `${"f(x),a=b;".repeat(60_000)}y`).size).toBeGreaterThan(500_000);
  expect(performance.now() - start).toBeLessThan(1000);
});
