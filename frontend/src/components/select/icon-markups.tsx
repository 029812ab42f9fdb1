import { useLayoutEffect, useRef } from "react";
import type { SelectOption } from "./select-options.ts";

interface IconMarkupsProps {
  options: readonly SelectOption[];
  onRead(markups: readonly string[]): void;
}

/** Draws the icons where nobody sees them and reads their markup: a panel takes plain data only. */
export function IconMarkups({ options, onRead }: IconMarkupsProps) {
  const icons = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other options have other icons
  useLayoutEffect(() => {
    const drawn = Array.from(icons.current?.children ?? []);
    onRead(drawn.map(({ innerHTML }) => innerHTML));
  }, [options, onRead]);

  return (
    <div ref={icons} hidden>
      {options.map(({ value, icon }) => (
        <span key={value}>{icon}</span>
      ))}
    </div>
  );
}
