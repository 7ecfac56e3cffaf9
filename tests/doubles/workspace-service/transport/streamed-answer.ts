/** An answer that tells of its parts as they come, to whoever asks for events; all others get its last one. */
export class StreamedAnswer {
  readonly events: readonly { readonly type: string }[];

  constructor(...events: readonly { readonly type: string; readonly [more: string]: unknown }[]) {
    this.events = events;
  }

  /** As server-sent events. */
  get text(): string {
    return this.events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
  }

  toJSON(): unknown {
    return this.events.at(-1);
  }
}
