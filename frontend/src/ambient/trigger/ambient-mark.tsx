/*
 * Draws each facet of the shared logo as a white path, more opaque at even places than at odd
 * ones, and hides the whole from screen readers.
 */
import { logoFacets } from "../../components/boot-logo/boot-logo.tsx";

/** The product's mark, of white glass. */
export function AmbientMark() {
  return (
    <svg width="19" height="21" viewBox="48 41 104 118" aria-hidden="true">
      {logoFacets.map(({ outline }, index) => (
        <path
          key={outline}
          d={outline}
          fill="white"
          fillOpacity={index % 2 ? 0.6 : 0.95}
          stroke="white"
          strokeOpacity="0.5"
          strokeLinejoin="round"
        />
      ))}
    </svg>
  );
}
