import styled from "styled-components";
import { raised, tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { stackMargin } from "./toast-layout.ts";

/** The look of the toasts, over that of their library. */
export const ToastStack = styled.div`
  [data-walking] && :focus-visible {
    outline: 2px solid var(--blue);
    outline-offset: -2px;
  }

  /* In a narrow page the library makes them wider, and the host is as narrow as they need. */
  && [data-sonner-toaster] {
    right: ${stackMargin}px;
    left: auto;
    width: min(var(--width), 100% - ${2 * stackMargin}px);
  }

  && [data-sonner-toast] {
    right: 0;
    left: auto;
    width: 100%;
  }

  && [data-sonner-toast][data-styled="true"] {
    overflow: visible;
    border: 1px solid var(--border-strong);
    background: ${raised("--modal-bg")};
    backdrop-filter: blur(12px);
    color: var(--text-primary);
    font-size: 13px;
    ${smoothCorners("var(--radius-xl)")}
  }

  /* Beside two buttons the reason has no room. */
  && [data-sonner-toast][data-type="error"]:has([data-cancel]) {
    flex-wrap: wrap;
    justify-content: flex-end;

    [data-content] {
      flex: 1 0 80%;
    }
  }

  && [data-sonner-toast][data-styled="true"] [data-close-button] {
    top: 0;
    right: 0;
    left: auto;
    border-color: var(--border-strong);
    background: var(--bg-elevated);
    color: var(--text-secondary);
    transform: translate(50%, -50%);
  }

  && [data-sonner-toast][data-styled="true"] [data-close-button]:hover {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  && [data-sonner-toast][data-styled="true"] :is([data-title], [data-description]) {
    cursor: text;
    user-select: text;
  }

  && [data-sonner-toast][data-styled="true"] [data-description] {
    color: var(--text-secondary);
    white-space: pre-line;
  }

  && [data-sonner-toast][data-styled="true"] [data-button] {
    height: 28px;
    margin-left: 0;
    padding: 0 10px;
    background: var(--accent);
    color: var(--bg-main);
    ${smoothCorners("8px")}
  }

  && [data-sonner-toast][data-styled="true"] [data-button]:hover {
    background: ${tint("--accent", 0.85)};
  }

  && [data-sonner-toast][data-styled="true"] [data-button][data-cancel] {
    background: var(--bg-elevated);
    color: var(--text-primary);
  }

  && [data-sonner-toast][data-styled="true"] [data-button][data-cancel]:hover {
    background: var(--bg-hover);
  }
`;
