import type { ReactNode } from "react";

/** One subject of the gallery. */
export function Specimens({ title, children }: { title: string; children: ReactNode }) {
  const id = title.toLowerCase().replaceAll(" ", "-");
  return (
    <section id={id} className="specimens" aria-labelledby={`${id}-title`}>
      <h2 id={`${id}-title`}>{title}</h2>
      <div className="specimens-body">{children}</div>
    </section>
  );
}

/** One part of the kit, or one state of it, with its name. */
export function Specimen({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="specimen">
      <h3>{name}</h3>
      <div className="specimen-body">{children}</div>
    </div>
  );
}
