import { type RefObject, useEffect, useState } from "react";
import styled from "styled-components";
import { threadLinkStyle } from "../../components/code-editor/thread-link-style.ts";
import type { DocumentProps } from "./document-props.ts";

/** The pointer has so long to get from a block to the link beside it. */
const leaveMs = 50;

const Link = styled.button({
  ...threadLinkStyle,
  "&:hover": { textDecoration: "underline" },
});

interface AgentEditLinkProps extends Pick<DocumentProps, "pendingEdits" | "onThreadOpen"> {
  /** What the document is drawn in. */
  page: RefObject<HTMLElement | null>;
}

/** Names the conversation of the change under the pointer, beside its first block. A click opens it. */
export function AgentEditLink({ page, pendingEdits = [], onThreadOpen }: AgentEditLinkProps) {
  const [hunk, setHunk] = useState<{ id: string; top: number } | null>(null);

  useEffect(() => {
    const { current: element } = page;
    const listeners = new AbortController();
    const { signal } = listeners;
    let leaving: ReturnType<typeof setTimeout> | undefined;
    const leave = () => {
      clearTimeout(leaving);
      leaving = setTimeout(() => setHunk(null), leaveMs);
    };
    const follow = ({ target }: Event) => {
      const id = (target as Element).closest<HTMLElement>("[data-hunk-id]")?.dataset.hunkId;
      if (!id || !element) return leave();
      clearTimeout(leaving);
      const first = element.querySelector(`[data-hunk-id="${id}"]`) ?? element;
      const top = first.getBoundingClientRect().top - element.getBoundingClientRect().top;
      setHunk((current) => (current?.id === id ? current : { id, top }));
    };
    element?.addEventListener("mouseover", follow, { signal });
    element?.addEventListener("mouseleave", leave, { signal });
    return () => {
      clearTimeout(leaving);
      listeners.abort();
    };
  }, [page]);

  const edit = hunk && pendingEdits.find(({ fileEditId }) => hunk.id.startsWith(`${fileEditId} `));
  if (!hunk || !edit) return null;
  return (
    <>
      {/* Another class on the blocks would be an edit of the text to the editor. */}
      <style>{`[data-hunk-id="${hunk.id}"] { --hunk-active: 1 }`}</style>
      {edit.threadTitle && (
        <Link
          type="button"
          data-hunk-id={hunk.id}
          style={{ top: hunk.top }}
          onClick={() => onThreadOpen?.(edit.threadId)}
        >
          {edit.threadTitle}
        </Link>
      )}
    </>
  );
}
