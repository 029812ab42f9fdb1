/** A colour role, thinned. */
export function tint(role: string, alpha: number): string {
  return `color-mix(in srgb, var(${role}) ${Math.round(alpha * 100)}%, transparent)`;
}

/** A colour that follows the theme without anything being drawn again. */
export function themed({ light, dark }: { light: string; dark: string }): string {
  return `light-dark(${light}, ${dark})`;
}

/**
 * The ground of what lies above the page, which is lighter than the page in both themes. These roles
 * are that only in the dark.
 */
export function raised(role: string): string {
  return themed({ light: "var(--bg-elevated)", dark: `var(${role})` });
}

export const menuColors = {
  text: "var(--text-primary)",
  textMuted: "var(--text-muted)",
  textDanger: "var(--error)",
  separator: "var(--fill-hover)",
  hover: "var(--fill-hover)",
};

export const iconColors = {
  blue: "var(--blue)",
  cyan: "var(--cyan)",
  purple: "var(--purple)",
  white: "var(--text-primary)",
  green: "var(--success)",
  pillBg: "var(--fill-subtle)",
  pillHoverBg: "var(--fill-hover)",
  iconDefault: "var(--text-secondary)",
  orangeBg: tint("--orange", 0.12),
  blueBg: tint("--blue", 0.15),
};
