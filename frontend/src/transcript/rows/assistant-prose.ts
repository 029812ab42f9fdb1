import styled from "styled-components";
import { messageProseBlockStyle } from "../../components/prose/message-prose.ts";

/** The words of the agent. Their lines are shorter than the column, which is easier to read. */
export const AssistantProse = styled.div`
  width: 100%;
  max-width: 80%;
  color: var(--text-primary);
  ${messageProseBlockStyle}

  /* A table takes the whole column, and the text around it keeps its width. */
  &:has(> * > .wide) {
    max-width: 100%;

    > * > :not(.wide) {
      max-width: 80%;
    }
  }

  h1, h2, h3, h4, h5, h6 {
    margin: 24px 0 12px;
    font-size: inherit;
    font-weight: 600;
    line-height: 1.3;

    &:first-child {
      margin-top: 8px;
    }
  }

  h1 {
    font-size: 22px;
  }

  h2 {
    font-size: 18px;
  }

  h3 {
    font-size: 17px;
  }

  hr {
    margin: 24px 0;
    border: none;
    border-top: 1px solid var(--border);
  }
`;
