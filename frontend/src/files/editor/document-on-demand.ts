import { onDemand } from "../../components/on-demand.tsx";

/** Large, and needed for no other file. */
export const DocumentEditor = onDemand(
  async () => (await import("../../editor/document/document-editor.tsx")).DocumentEditor,
);
