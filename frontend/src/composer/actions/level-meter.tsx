import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import { runtime } from "../../runtime.ts";

const barWidth = 2;
const barGap = 2;

/** Its bars never decide its width, and their change lays out nothing around it. */
const Bars = styled.div`
  display: flex;
  flex: 1;
  align-items: center;
  justify-content: flex-end;
  gap: ${barGap}px;
  contain: strict;

  & > span {
    flex: none;
    width: ${barWidth}px;
    min-height: ${barWidth}px;
    border-radius: 1px;
    background: var(--text-primary);
  }
`;

/** How loud the recording has been, in as many bars as there is room for. */
export const LevelMeter = observer(function LevelMeter({ height }: { height: number }) {
  const meter = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const { audio } = runtime;
    const sizes = new ResizeObserver(([entry]) => {
      const count = Math.floor((entry?.contentRect.width ?? 0) / (barWidth + barGap));
      if (count > 0 && count !== audio.levels.length) audio.setLevels(Array(count).fill(0));
    });
    if (meter.current) sizes.observe(meter.current);
    return () => sizes.disconnect();
  }, []);

  return (
    <Bars ref={meter} style={{ height }} data-level-meter aria-hidden>
      {runtime.audio.levels.map((level, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the bars stand still, and the levels pass through
        <span key={place} style={{ height: level * height, opacity: 0.5 + level * 0.5 }} />
      ))}
    </Bars>
  );
});
