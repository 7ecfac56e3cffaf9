/** The browser's names for why a page could not be loaded, with their numbers. */
const codes: Record<string, number> = {
  ABORTED: -3,
  TIMED_OUT: -7,
  ACCESS_DENIED: -10,
  BLOCKED_BY_CLIENT: -20,
  BLOCKED_BY_RESPONSE: -27,
  CONNECTION_CLOSED: -100,
  CONNECTION_RESET: -101,
  CONNECTION_REFUSED: -102,
  CONNECTION_FAILED: -104,
  NAME_NOT_RESOLVED: -105,
  INTERNET_DISCONNECTED: -106,
  SSL_PROTOCOL_ERROR: -107,
  ADDRESS_UNREACHABLE: -109,
  CONNECTION_TIMED_OUT: -118,
  PROXY_CONNECTION_FAILED: -130,
  CERT_COMMON_NAME_INVALID: -200,
  CERT_DATE_INVALID: -201,
  CERT_AUTHORITY_INVALID: -202,
  INVALID_URL: -300,
  TOO_MANY_REDIRECTS: -310,
  EMPTY_RESPONSE: -324,
};

/** A failure without a name of its own. */
export const failed = -2;

export const codeOf = (errorText: string): number =>
  codes[errorText.replace("net::ERR_", "")] ?? failed;
