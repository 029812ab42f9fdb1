/** Stands in the document, so that the screen is readable whatever has failed. */
export const errorScreenStyle = `
.error-screen-host { display: flex; width: 100%; height: 100%; }
.error-screen {
  display: flex;
  flex: 1;
  flex-direction: column;
  align-items: center;
  min-height: 100%;
  padding: 48px 0 32px;
  overflow-y: auto;
  color: var(--text-primary);
}
.error-screen-fg { display: flex; flex-direction: column; align-items: center; width: 100%; }
.error-screen-content {
  display: flex;
  flex-direction: column;
  align-items: center;
  max-width: 420px;
  padding: 0 32px;
}
.error-screen-glyph {
  display: flex;
  align-items: center;
  justify-content: center;
  width: 40px;
  height: 40px;
  margin-bottom: 20px;
  border: 1.5px solid var(--border-strong);
  border-radius: 50%;
  color: var(--text-muted);
  font-size: 18px;
  font-weight: 700;
}
.error-screen-title { margin-bottom: 6px; font-size: 15px; font-weight: 500; }
.error-screen-message {
  margin-bottom: 24px;
  color: var(--text-muted);
  font-size: 13px;
  line-height: 1.5;
  text-align: center;
  overflow-wrap: anywhere;
}
.error-screen-actions { display: flex; gap: 8px; }
.error-screen-btn {
  display: flex;
  align-items: center;
  gap: 6px;
  padding: 6px 12px;
  border: 1px solid transparent;
  border-radius: var(--radius-md);
  background: transparent;
  font-size: 12.5px;
  font-weight: 500;
}
.error-screen-btn-primary {
  border-color: var(--fill-hover);
  background: var(--accent-soft);
  color: var(--text-primary);
}
.error-screen-btn-primary:hover { background: var(--border-strong); }
.error-screen-btn-secondary { color: var(--text-muted); }
.error-screen-btn-secondary:hover { background: var(--fill-faint); color: var(--text-secondary); }
.error-screen-details {
  align-self: stretch;
  margin-top: 32px;
  padding: 20px 32px 0;
  border-top: 1px solid var(--fill-subtle);
}
.error-screen-stack, .error-screen-stack * { font-family: var(--font-mono); }
.error-screen-stack {
  font-size: 12.5px;
  line-height: 1.7;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  user-select: text;
}
.error-screen-section {
  margin-top: 16px;
  color: var(--text-muted);
  font-size: 10px;
  font-weight: 600;
  letter-spacing: 0.5px;
}
.error-screen-type { color: var(--error); font-weight: 600; }
.error-screen-msg { color: var(--text-primary); }
.error-screen-fn { color: var(--text-primary); font-weight: 500; }
.error-screen-loc { color: var(--blue); }
.error-screen-at, .error-screen-dim { color: var(--text-muted); }
.error-screen-indent::before { content: "  "; font-family: inherit; }
#boot-overlay[data-boot-crash] { align-items: stretch; overflow-y: auto; pointer-events: auto; }
#boot-overlay[data-boot-crash] .error-screen { min-height: 100vh; }
`;
