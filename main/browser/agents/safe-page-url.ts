const secretKey = /token|secret|password|authorization|credential|code|state|assertion|session/i;
const secretFragment = /token|code|secret|password/i;

/** The address without what signs somebody in: agents and other devices read it. */
export function safePageUrl(address: string): string {
  if (!URL.canParse(address)) return "about:blank";
  const url = new URL(address);
  for (const key of new Set(url.searchParams.keys())) {
    if (secretKey.test(key)) url.searchParams.delete(key);
  }
  if (secretFragment.test(url.hash)) url.hash = "";
  url.username = "";
  url.password = "";
  return url.href;
}
