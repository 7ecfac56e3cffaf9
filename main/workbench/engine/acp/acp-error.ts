export const acpErrorCodes = {
  invalidRequest: -32600,
  unknownMethod: -32601,
  invalidParameters: -32602,
  failed: -32603,
  cancelled: -32800,
  notFound: -32002,
  signedOut: -32000,
} as const;

const descriptions: Readonly<Record<number, string>> = {
  [-32700]: "Invalid JSON",
  [acpErrorCodes.invalidRequest]: "Invalid request",
  [acpErrorCodes.unknownMethod]: "Method not supported",
  [acpErrorCodes.invalidParameters]: "Invalid or unsupported parameters",
  [acpErrorCodes.failed]: "Agent or client failed to process the request",
  [acpErrorCodes.cancelled]: "Request cancelled",
  [acpErrorCodes.signedOut]: "Authentication required",
  [acpErrorCodes.notFound]: "Resource not found",
};

export const errorDescription = (code: number): string =>
  descriptions[code] ?? "Agent or client rejected the request";

/**
 * One side refused a request. What the agent wrote about it stays out of here: it may hold keys, or parts of a
 * conversation.
 */
export class ZundraAcpError extends Error {
  override name = "ZundraAcpError";
  readonly code: number;
  readonly method: string | undefined;

  constructor(code: number, method?: string) {
    super(`${errorDescription(code)} (${code}${method ? `, ${method}` : ""}).`);
    this.code = code;
    this.method = method;
  }
}
