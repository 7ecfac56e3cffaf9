const calendar = [
  "M5 4h14a2 2 0 0 1 2 2v13a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2Z",
  "M3 10h18M8 2v4M16 2v4",
];

/** Plain signs for what belongs to others: their own ones are theirs. */
const drawings = {
  telegram: ["M21.5 3 14.5 21l-4-7.5L3 9.5z", "M21.5 3 10.5 13.5"],
  slack: ["M4 9h16M4 15h16M10 3 8 21M16 3l-2 18"],
  discord: ["M7.9 20A9 9 0 1 0 4 16.1L2 22Z", "M9 12h.01M15 12h.01"],
  google: calendar,
  googleCalendar: calendar,
  outlook: calendar,
  appleCalendar: calendar,
} as const satisfies Record<string, readonly string[]>;

export type AssistantBrand = keyof typeof drawings;

/** A service through which assistants are reached. */
export function AssistantBrandLogo({
  brand,
  className = "",
}: {
  brand: AssistantBrand;
  className?: string;
}) {
  return (
    <svg
      className={`icon ${className}`.trimEnd()}
      data-brand={brand}
      viewBox="0 0 24 24"
      aria-hidden="true"
      focusable="false"
    >
      {drawings[brand].map((path) => (
        <path key={path} d={path} />
      ))}
    </svg>
  );
}
