import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { BootLogo } from "../components/boot-logo/boot-logo.tsx";
import { smoothCorners } from "../components/tokens/corners.ts";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";
import { runtime } from "../runtime.ts";

const Screen = styled.main`
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.xl}px;
  height: 100%;
`;

const Options = styled.div`
  display: flex;
  gap: ${spacing.md}px;
`;

const Option = styled.button`
  padding: ${spacing.md}px ${spacing.xl}px;
  border: 1px solid var(--border);
  background: var(--fill-faint);
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  ${smoothCorners("var(--radius-lg)")}

  &:hover {
    background: var(--fill-hover);
  }

  &[aria-pressed="true"] {
    border-color: var(--border-visible);
    background: var(--bg-active);
    color: var(--text-primary);
  }
`;

/** Shown until the program has more to show: its logo and the choice of a theme. */
export function FirstScreen() {
  return (
    <Screen>
      <BootLogo />
      <ThemeOptions />
    </Screen>
  );
}

const ThemeOptions = observer(function ThemeOptions() {
  const { theme } = runtime;
  return (
    <Options>
      {theme.options.map(({ id, label, description, selected }) => (
        <Option
          key={id}
          type="button"
          title={description}
          aria-pressed={selected}
          onClick={() => theme.setMode(id)}
        >
          {label}
        </Option>
      ))}
    </Options>
  );
});
