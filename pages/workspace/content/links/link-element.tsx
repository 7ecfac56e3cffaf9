import type { KeyboardEvent, MouseEvent, ReactNode } from "react";

interface LinkElementProps {
  /** The address of a website; what else can be opened has none that a browser may follow. */
  href?: string | undefined;
  className: string;
  tooltip?: string | undefined;
  label?: string | undefined;
  busy?: boolean | undefined;
  onOpen: () => void;
  children: ReactNode;
  [mark: `data-${string}`]: string | number | undefined;
}

/** A word that leads somewhere. The program decides where it opens, never the browser. */
export function LinkElement(props: LinkElementProps) {
  const { href, className, tooltip, label, busy, onOpen, children, ...marks } = props;
  const open = (event: MouseEvent | KeyboardEvent) => {
    event.preventDefault();
    onOpen();
  };
  const keys = href === undefined && {
    role: "link",
    tabIndex: 0,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key === "Enter") open(event);
    },
  };
  return (
    // oxlint-disable-next-line jsx-a11y/anchor-is-valid, jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- without an address it gets role and keys above
    <a
      {...marks}
      {...keys}
      href={href}
      className={className}
      data-tooltip={tooltip}
      aria-label={label}
      aria-busy={busy || undefined}
      onClick={open}
      onAuxClick={(event) => {
        if (event.button === 1) open(event);
      }}
    >
      {children}
    </a>
  );
}
