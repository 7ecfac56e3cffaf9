import type { FirebaseOptions } from "@firebase/app";
import { defaultScopes } from "./relay-request.ts";

export interface ProgramConfiguration {
  firebase: FirebaseOptions;
  /** The program leads the browser to Google; the page has only to go along. */
  directGoogleOAuth: boolean;
  googleScopes: readonly string[];
}

/** The requests that the page sends to the program that opened it. */
export interface Program {
  configuration: () => Promise<ProgramConfiguration>;
  /** Whether the program has accepted the sign-in. */
  complete: (result: object) => Promise<boolean>;
  /** Whether the program has come to the front. */
  focus: () => Promise<boolean>;
}

export function programAt(basePath: string): Program {
  return {
    configuration: async () => {
      const response = await fetch(`${basePath}config`, { cache: "no-store" });
      if (!response.ok) throw new Error("The program gave no configuration.");
      const { firebase, directGoogleOAuth, googleScopes } = (await response.json()) as {
        [Name in keyof ProgramConfiguration]?: unknown;
      };
      return {
        firebase: firebase as FirebaseOptions,
        directGoogleOAuth: Boolean(directGoogleOAuth),
        googleScopes: Array.isArray(googleScopes) ? googleScopes.filter(isScope) : defaultScopes,
      };
    },
    complete: (result) =>
      isAccepted(`${basePath}complete`, {
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify(result),
      }),
    focus: () => isAccepted(`${basePath}focus`, {}),
  };
}

function isScope(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

async function isAccepted(address: string, request: RequestInit): Promise<boolean> {
  try {
    const response = await fetch(address, { ...request, method: "POST", cache: "no-store" });
    return response.ok;
  } catch {
    return false;
  }
}
