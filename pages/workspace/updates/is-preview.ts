/** Served while they are worked on, pages show each change by themselves. */
export const isPreview = (): boolean =>
  location.protocol === "http:" && ["localhost", "127.0.0.1", "[::1]"].includes(location.hostname);
