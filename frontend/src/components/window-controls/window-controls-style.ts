/** The element that holds the style in a document. */
export const windowControlsStyleId = "window-controls-shared-style";

/** All three looks. */
export const windowControlsStyle = `
.tv-window-controls--mac, .tv-window-controls--windows, .tv-window-controls--linux {
  display: flex;
  width: 100%;
  height: 100%;
}
[data-window-control] {
  position: relative;
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  padding: 0;
  border: 0;
  background: transparent;
  cursor: default;
  outline: none;
  -webkit-app-region: no-drag;
}
[data-maximized] .tv-window-controls-restore { display: block; }
.tv-window-controls-restore,
[data-maximized] .tv-window-controls-glyph:has(+ .tv-window-controls-restore) { display: none; }

.tv-window-controls--mac { align-items: center; gap: 6px; }
.tv-window-controls--mac [data-window-control] { width: 14px; height: 16px; }
.tv-window-controls--mac [data-control-color] {
  position: absolute;
  top: 50%;
  left: 50%;
  border-radius: 50%;
  transform: translate(-50%, -50%);
}
.tv-window-controls-outer { width: 12px; height: 12px; }
.tv-window-controls-inner { width: 11px; height: 11px; }
.tv-window-controls-outer[data-control-color="close"] { background: #DF4744; }
.tv-window-controls-inner[data-control-color="close"] { background: #FC5753; }
.tv-window-controls-outer[data-control-color="minimize"] { background: #DE9F34; }
.tv-window-controls-inner[data-control-color="minimize"] { background: #FDBC40; }
.tv-window-controls-outer[data-control-color="maximize"] { background: #27AA35; }
.tv-window-controls-inner[data-control-color="maximize"] { background: #36C84B; }
.tv-window-controls--mac .tv-window-controls-glyph { position: relative; opacity: 0; }
.tv-window-controls--mac:hover .tv-window-controls-glyph,
.tv-window-controls--mac :focus-visible .tv-window-controls-glyph { opacity: 1; }

.tv-window-controls--windows [data-window-control] {
  width: 40px;
  height: 100%;
  color: var(--tv-wc-glyph, var(--text-muted));
  transition: background 0.1s, color 0.1s;
}
.tv-window-controls--linux { align-items: center; justify-content: flex-end; gap: 5px; }
.tv-window-controls--linux [data-window-control] {
  width: 28px;
  height: 28px;
  border-radius: 50%;
  color: var(--tv-wc-glyph, var(--text-muted));
}
.tv-window-controls--windows [data-window-control]:is(:hover, :focus-visible),
.tv-window-controls--linux [data-window-control]:is(:hover, :focus-visible) {
  background: var(--fill-hover);
  color: var(--accent);
}
.tv-window-controls--windows [data-window-control]:active,
.tv-window-controls--linux [data-window-control]:active { background: var(--fill-subtle); }
.tv-window-controls--windows [data-window-control="close"]:is(:hover, :focus-visible) { background: #E81123; }
.tv-window-controls--windows [data-window-control="close"]:active { background: #B70D1C; }
`;
