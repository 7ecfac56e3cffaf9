import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import type { GoogleOAuth, GoogleQuestion } from "../accounts/google-oauth.ts";
import type { GoogleGrant } from "../accounts/session-record.ts";

const waitMs = 180_000;
const returnPath = "/oauth-callback";

const google = (name: string) => `https://www.googleapis.com/auth/${name}`;

/** What the user is asked for, once for all that agents can do. */
const requestedScopes: readonly string[] = [
  "drive",
  "documents",
  "spreadsheets",
  "presentations",
  "calendar",
  "tasks",
  "gmail.readonly",
  "gmail.metadata",
  "gmail.compose",
  "userinfo.email",
].map(google);

const pages = {
  connected: {
    status: 200,
    title: "Google Workspace connected",
    heading: "Google Workspace is connected to Zundra.",
    text: "You can close this tab and return to Zundra.",
  },
  cancelled: {
    status: 400,
    title: "Sign-in cancelled",
    heading: "Google Workspace sign-in was not completed.",
    text: "You can close this tab and try again in Zundra.",
  },
  failed: {
    status: 500,
    title: "Sign-in failed",
    heading: "Could not exchange Google Workspace token.",
    text: "Please close this tab and try again in Zundra.",
  },
} as const;

export interface WorkspaceSignInOptions {
  oauth: GoogleOAuth;
  loginHint: string | undefined;
  /** Keeps what Google granted; throws where nobody may have it any more. */
  connected: (grant: GoogleGrant) => Promise<void>;
  ended: () => void;
}

export interface WorkspaceSignIn {
  /** Where the user decides. */
  address: string;
  /** Nothing is taken from the browser any more. */
  close: () => Promise<void>;
}

/** Waits on this computer for the browser that comes back from Google. */
export async function openWorkspaceSignIn(
  options: WorkspaceSignInOptions,
): Promise<WorkspaceSignIn> {
  const { oauth, loginHint, ended } = options;
  const server = createServer((request, response) => {
    // One request ends the waiting, whatever it brought: whoever guesses has one guess.
    response.on("close", () => server.close());
    response.setHeader("Connection", "close");
    answer(request, response, question, options).catch(() => {
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });
  const port = await listenOnLoopback(server);
  const timer = setTimeout(() => void closeServer(server), waitMs).unref();
  server.on("close", () => {
    clearTimeout(timer);
    ended();
  });
  const question: GoogleQuestion = {
    redirectUri: `http://127.0.0.1:${port}${returnPath}`,
    scopes: requestedScopes,
    state: randomBytes(16).toString("hex"),
    codeVerifier: randomBytes(32).toString("base64url"),
    prompt: "consent",
    loginHint: loginHint?.trim(),
  };
  return { address: oauth.questionAddress(question), close: () => closeServer(server) };
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  question: GoogleQuestion,
  { oauth, connected }: WorkspaceSignInOptions,
): Promise<void> {
  const { pathname, searchParams } = new URL(request.url ?? "", "http://127.0.0.1");
  if (pathname !== returnPath) {
    response.writeHead(404).end();
    return;
  }
  const code = searchParams.get("code");
  if (!code || searchParams.get("state") !== question.state) {
    show(response, pages.cancelled);
    return;
  }
  const grant = await oauth.exchangeCode(code, question).then(
    (google) => google.grant,
    () => undefined,
  );
  if (!grant?.accessToken) {
    show(response, pages.failed);
    return;
  }
  await connected(grant);
  show(response, pages.connected);
}

function show(response: ServerResponse, page: (typeof pages)[keyof typeof pages]): void {
  const { status, title, heading, text } = page;
  const headers = { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" };
  response
    .writeHead(status, headers)
    .end(
      `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${title}</title></head>` +
        `<body><h3>${heading}</h3><p>${text}</p></body></html>`,
    );
}
