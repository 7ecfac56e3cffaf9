import { Refusal } from "./refusal.ts";

/** What a program asked when it sent the browser here. */
export interface SignInQuestion {
  redirectUri: string;
  codeChallenge: string;
  state: string;
  scopes: readonly string[];
}

/** Reads the question from the address; a browser is only ever sent back to this computer. */
export function readQuestion(
  query: URLSearchParams,
  clientId: string,
  grantable: readonly string[],
): SignInQuestion {
  const field = (name: string) => query.get(name) ?? "";
  const redirectUri = field("redirect_uri");
  const isValid =
    field("client_id") === clientId &&
    field("response_type") === "code" &&
    field("code_challenge_method") === "S256" &&
    URL.canParse(redirectUri) &&
    new URL(redirectUri).protocol === "http:" &&
    new URL(redirectUri).hostname === "localhost";
  if (!isValid) throw new Refusal("Return to Zundra and sign in again.");
  return {
    redirectUri,
    codeChallenge: field("code_challenge"),
    state: field("state"),
    scopes: field("scope")
      .split(" ")
      .filter((scope) => grantable.includes(scope)),
  };
}

/** Where the browser returns with the answer. */
export function answerAddress(
  { redirectUri, state }: SignInQuestion,
  answer: { code: string } | { error: string },
): string {
  const address = new URL(redirectUri);
  address.search = new URLSearchParams({ ...answer, state }).toString();
  return address.href;
}
