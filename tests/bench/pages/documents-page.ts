import { faultsOf } from "#frontend/editor/document/markdown/testing.ts";

declare global {
  interface Window {
    benchDocuments: typeof bench;
  }
}

const bench = {
  editLines(text: string, mostLines: number) {
    const count = { edits: 0 };
    const faults = [...faultsOf(text, { count, mostLines })];
    return { edits: count.edits, faults };
  },
};

window.benchDocuments = bench;
