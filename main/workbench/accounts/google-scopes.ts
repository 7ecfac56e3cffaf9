const google = (name: string) => `https://www.googleapis.com/auth/${name}`;

/** Asked for at every sign-in. */
export const DEFAULT_GOOGLE_OAUTH_SCOPES: readonly string[] = [
  "openid",
  "email",
  "profile",
  google("drive.file"),
  google("drive.appdata"),
];

/** What the Google Workspace tools need besides. */
export const GOOGLE_WORKSPACE_SCOPES = {
  calendar: google("calendar"),
  tasks: google("tasks"),
  driveReadonly: google("drive.readonly"),
  gmailCompose: google("gmail.compose"),
} as const;

const covered = new Map([
  [google("drive"), ["drive.file", "drive.readonly", "drive.metadata.readonly"].map(google)],
  [google("calendar"), ["calendar.events", "calendar.readonly"].map(google)],
]);

/** Whether one of the granted scopes is the required one or includes it. */
export function googleScopeSatisfied(granted: ReadonlySet<string>, required: string): boolean {
  if (granted.has(required)) return true;
  return [...covered].some(([wide, narrow]) => granted.has(wide) && narrow.includes(required));
}

/** Usable scopes of a list, or of a text with white space between them, each once. */
export function normalizeScopes(scopes: unknown): string[] {
  const items: unknown[] = typeof scopes === "string" ? scopes.split(/\s+/) : asList(scopes);
  const texts = items.flatMap((item) => (typeof item === "string" ? item.trim() : []));
  return [...new Set(texts.filter((text) => /^[\w./:-]{1,256}$/.test(text)))];
}

const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
