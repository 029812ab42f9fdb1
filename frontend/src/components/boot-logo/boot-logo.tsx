/*
 * Draws the logo as ten translucent facets with a band of light sweeping over them. `logoFacets`
 * gives the shapes and colours to `BootLogoMark`; `ringOutline` describes the whole ring once more
 * as a mask that keeps the light off the opening and the surroundings. `BootLogo` wraps the mark
 * in a sized box and supplies ids of its own. The looks come from the class names in
 * `bootLogoStyle`, which nothing here puts into the page.
 */
import { useId } from "react";

interface Facet {
  /**
   * Path data in the coordinates of the view box `48 41 104 118`. It is also the React key, so no
   * two facets may have the same outline.
   */
  outline: string;
  /** The two colours that its gradient runs between. */
  from: string;
  to: string;
  /**
   * Adds a class that raises the fill opacity from 0.14 to 0.24.
   */
  isHighlight?: boolean;
}

/** A cut ring: each facet lies between the outer edge and the opening. */
export const logoFacets: Facet[] = [
  { outline: "M100 41 152 71 100 74Z", from: "#ffffff", to: "#b9c6ff" },
  { outline: "M152 71 124 100 100 74Z", from: "#dfe6ff", to: "#8fa4ff" },
  { outline: "M152 71V129L124 100Z", from: "#ffffff", to: "#c9d3ff", isHighlight: true },
  { outline: "M152 129 100 126 124 100Z", from: "#9fb2ff", to: "#e6ebff" },
  { outline: "M152 129 100 159V126Z", from: "#cfd8ff", to: "#7d94ff" },
  { outline: "M100 159 48 129 100 126Z", from: "#ffffff", to: "#aebeff" },
  { outline: "M48 129 76 100 100 126Z", from: "#ffffff", to: "#d6ddff", isHighlight: true },
  { outline: "M48 129V71L76 100Z", from: "#a9baff", to: "#eef1ff" },
  { outline: "M48 71 100 74 76 100Z", from: "#e3e9ff", to: "#93a8ff" },
  { outline: "M48 71 100 41V74Z", from: "#c2ceff", to: "#ffffff" },
];

interface MarkProps {
  /** Ids must differ between the logos of one page. */
  glassPrefix: string;
  /**
   * The facet's place, counted from 1, is appended: a prefix `a-` gives `a-1` to `a-10`. It must
   * differ from `glassPrefix`, or a path and its gradient would share an id.
   */
  facetPrefix: string;
}

/** The logo by itself; its look stands in the document, which draws it before any script runs. */
export function BootLogoMark({ glassPrefix, facetPrefix }: MarkProps) {
  return (
    <div className="tovane-boot-logo-unit">
      <svg className="tovane-boot-logo-mark" viewBox="48 41 104 118" aria-hidden="true">
        <defs>
          {logoFacets.map(({ outline, from, to }, index) => (
            <linearGradient key={outline} id={glassPrefix + (index + 1)} x2="1" y2="1">
              <stop stopColor={from} />
              <stop offset="1" stopColor={to} />
            </linearGradient>
          ))}
        </defs>
        {logoFacets.map(({ outline, isHighlight }, index) => (
          <path
            key={outline}
            id={facetPrefix + (index + 1)}
            className={`tovane-boot-facet facet-${index + 1}${isHighlight ? " tovane-boot-facet-highlight" : ""}`}
            d={outline}
            fill={`url(#${glassPrefix}${index + 1})`}
          />
        ))}
      </svg>
      <span className="tovane-boot-sheen-mask">
        <span className="tovane-boot-sheen-layer" />
      </span>
    </div>
  );
}

export function BootLogo() {
  // Colons, which `useId` may put into its ids, have a meaning in CSS selectors and would need
  // escaping there.
  const id = `boot-${useId().replaceAll(":", "")}`;
  return (
    <div className="tovane-boot-logo">
      <BootLogoMark glassPrefix={`${id}-glass-`} facetPrefix={`${id}-facet-`} />
    </div>
  );
}

/**
 * Two closed shapes in one path: the outer hexagon, then the four-cornered opening. The mask's
 * `evenodd` rule makes the second a hole. The corners repeat those in `logoFacets`, so a change to
 * one needs the same change to the other.
 */
export const ringOutline = "M100 41 152 71V129L100 159 48 129V71ZM100 74 124 100 100 126 76 100Z";

/**
 * Encoded because it is put inside `url("…")` in the style: the quotes of the SVG would otherwise
 * end that text early. The view box equals that of the mark, and both are 38 by 43px, so mask and
 * facets line up.
 */
const ringMask = encodeURIComponent(
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="48 41 104 118"><path fill-rule="evenodd" d="${ringOutline}"/></svg>`,
);

/**
 * The stripes repeat every 80px along the diagonal, and the animation moves them 56.5685px on both
 * axes, which is 80px along it. One round thus ends on the same picture it began with, and the
 * loop shows no jump. The layer reaches 160px past the mask so that it still covers it after the
 * move. With reduced motion it rests half a period on, at 40px. The scale of 1.46 brings the 72px
 * unit to about 105px, within the 106px box.
 */
export const bootLogoStyle = `
.tovane-boot-logo { display: flex; align-items: center; justify-content: center; width: 106px; height: 106px; }
.tovane-boot-logo > .tovane-boot-logo-unit, #boot-overlay > .tovane-boot-logo-unit { transform: scale(1.46); }
.tovane-boot-logo-unit {
  position: relative;
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 72px;
  height: 72px;
}
.tovane-boot-logo-mark { width: 38px; height: 43px; overflow: visible; }
.tovane-boot-facet {
  fill-opacity: 0.14;
  stroke: rgba(255, 255, 255, 0.55);
  stroke-width: 0.8px;
  stroke-linejoin: round;
}
.tovane-boot-facet-highlight { fill-opacity: 0.24; }
.tovane-boot-sheen-mask {
  position: absolute;
  width: 38px;
  height: 43px;
  overflow: hidden;
  pointer-events: none;
  -webkit-mask: url("data:image/svg+xml,${ringMask}") center / contain no-repeat;
  mask: url("data:image/svg+xml,${ringMask}") center / contain no-repeat;
}
.tovane-boot-sheen-layer {
  position: absolute;
  inset: -160px;
  background: repeating-linear-gradient(
    45deg,
    transparent 0 32px,
    rgba(255, 255, 255, 0.46) 40px,
    transparent 48px 80px
  );
  animation: tovane-boot-sheen var(--tovane-boot-sheen-duration, 1.15s) linear infinite;
}
@keyframes tovane-boot-sheen {
  to { transform: translate(56.5685px, -56.5685px); }
}
@media (prefers-reduced-motion: reduce) {
  .tovane-boot-sheen-layer { animation: none; transform: translate(28.2843px, -28.2843px); }
}
:root[data-theme="light"] .tovane-boot-logo-unit { filter: invert(1); }
`;
