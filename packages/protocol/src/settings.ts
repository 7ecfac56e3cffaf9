/**
 * Hosts, addresses and ids that may differ from one build to another. Outside services have their
 * public addresses here. What belongs to a cloud of our own is empty, and an empty value switches its
 * feature off. Pages carry this file too: nothing secret may stand in it.
 */
export interface Settings {
  cloud: {
    /** Origin of the cloud workspace service, such as "https://api.example.org". */
    apiOrigin: string;
    /** A second origin that sessions may be streamed from. */
    streamOrigin: string;
    /** Where the shell looks for the service when `apiOrigin` doesn't answer. */
    fallbackOrigin: string;
    /** What the host names of stored files end with, the leading dot included. */
    blobHostSuffix: string;
    /** Shows projects that run in the cloud. */
    previewOrigin: string;
    /** The same for projects whose pages must not share an origin with anything else. */
    previewSandboxOrigin: string;
    /** Shows pages that came with a shared chat. */
    shareSandboxOrigin: string;
    databaseProject: string;
    /** Bound into every encrypted file; the same for all who write or read them, for good. */
    envelopeLabel: string;
  };
  identity: {
    projectId: string;
    projectNumber: string;
    webAuthDomain: string;
    /** Before the project's id in the issuer of its tokens. */
    issuerPrefix: string;
    keySetAddress: string;
    tokenOrigin: string;
    toolkitOrigin: string;
    /** What the platform's client in a page needs besides: its scripts, and Google's own interfaces. */
    clientScriptOrigin: string;
    clientApiOrigin: string;
  };
  google: {
    /** The Gemini API. */
    apiOrigin: string;
    /** Host of the addresses that stand for search results. */
    redirectHost: string;
    authorizationAddress: string;
    tokenAddress: string;
    profilePictureHosts: readonly string[];
    /** Where users get a key for the Gemini API. */
    keyPage: string;
  };
  agents: {
    claudeSignInHosts: readonly string[];
    /**
     * SHA-256 digests of Claude Code's own executables: by system ("darwin-arm64"), then by version. On a system
     * that isn't here, the user's copies are judged by the version that they tell.
     */
    claudeExecutables: Readonly<Record<string, Readonly<Record<string, string>>>>;
    /** Apple's id of the team that signs the Codex tool. */
    codexTeamId: string;
    /** The same for Claude Code and for our own engine's public tool. */
    claudeTeamId: string;
    antigravityTeamId: string;
    /** What the two kinds of tokens that the cloud hands to this computer begin with. */
    workspaceToolsGrantPrefix: string;
    desktopTurnGrantPrefix: string;
  };
  releases: {
    /** Serves our own builds: the engine and newer pages. */
    host: string;
    /** Signs newer pages: an Ed25519 key, as Base64 of its SPKI form. */
    pageBundleKey: string;
    npmHost: string;
    /** Where a development checkout keeps the packages that it has already fetched. */
    packageCache: string;
    homebrewOrigin: string;
    /** Hosts of the pages where users read about each outside tool. */
    officialPages: {
      codex: string;
      codexApp: string;
      claudeCode: string;
      claudeApp: string;
      antigravity: string;
    };
  };
  web: {
    /** The workspace in an ordinary browser. */
    appHost: string;
    homePage: string;
    downloadPage: string;
    checkoutOrigin: string;
    billingPortalOrigin: string;
    /** Where users say which repositories their account may see. */
    repositoriesOrigin: string;
    /** Host of the calendar feeds. */
    calendarHost: string;
    /** What assistants' mail addresses have after the at sign. */
    inboxMailDomain: string;
    searchAddress: string;
    /** What a new browser tab shows. */
    startPage: string;
  };
}

export const settings: Settings = freeze({
  cloud: {
    apiOrigin: "",
    streamOrigin: "",
    fallbackOrigin: "",
    blobHostSuffix: "",
    previewOrigin: "",
    previewSandboxOrigin: "",
    shareSandboxOrigin: "",
    databaseProject: "",
    envelopeLabel: "zundra-file:v1",
  },
  identity: {
    projectId: "",
    projectNumber: "",
    webAuthDomain: "",
    issuerPrefix: "https://securetoken.google.com/",
    keySetAddress:
      "https://www.googleapis.com/service_accounts/v1/jwk/securetoken@system.gserviceaccount.com",
    tokenOrigin: "https://securetoken.googleapis.com",
    toolkitOrigin: "https://identitytoolkit.googleapis.com",
    clientScriptOrigin: "https://apis.google.com",
    clientApiOrigin: "https://www.googleapis.com",
  },
  google: {
    apiOrigin: "https://generativelanguage.googleapis.com",
    redirectHost: "vertexaisearch.cloud.google.com",
    authorizationAddress: "https://accounts.google.com/o/oauth2/v2/auth",
    tokenAddress: "https://oauth2.googleapis.com/token",
    profilePictureHosts: [
      "lh3.googleusercontent.com",
      "lh4.googleusercontent.com",
      "lh5.googleusercontent.com",
      "lh6.googleusercontent.com",
    ],
    keyPage: "https://aistudio.google.com/apikey",
  },
  agents: {
    claudeSignInHosts: ["claude.ai", "claude.com", "console.anthropic.com"],
    claudeExecutables: {},
    codexTeamId: "2DC432GLL2",
    claudeTeamId: "Q6L2SF6YDW",
    antigravityTeamId: "EQHXZ8M8AV",
    workspaceToolsGrantPrefix: "zwt1.",
    desktopTurnGrantPrefix: "zdt1.",
  },
  releases: {
    host: "",
    pageBundleKey: "",
    npmHost: "registry.npmjs.org",
    packageCache: "node_modules",
    homebrewOrigin: "https://formulae.brew.sh",
    officialPages: {
      codex: "platform.openai.com",
      codexApp: "chatgpt.com",
      claudeCode: "code.claude.com",
      claudeApp: "claude.com",
      antigravity: "antigravity.google",
    },
  },
  web: {
    appHost: "",
    homePage: "",
    downloadPage: "",
    checkoutOrigin: "https://checkout.stripe.com",
    billingPortalOrigin: "https://billing.stripe.com",
    repositoriesOrigin: "https://github.com",
    calendarHost: "",
    inboxMailDomain: "zundra.example",
    searchAddress: "https://www.google.com/search",
    startPage: "https://www.google.com/",
  },
});

/** A cloud that exists in tests alone: its names can't belong to anybody. */
export const testSettings: Settings = freeze({
  ...settings,
  cloud: {
    ...settings.cloud,
    apiOrigin: "https://api.zundra.test",
    streamOrigin: "https://stream.zundra.test",
    fallbackOrigin: "https://fallback.zundra.test",
    blobHostSuffix: ".blobs.zundra.test",
    previewOrigin: "https://preview.zundra.test",
    previewSandboxOrigin: "https://preview-sandbox.zundra.test",
    shareSandboxOrigin: "https://share-sandbox.zundra.test",
    databaseProject: "zundra-test",
  },
  identity: {
    ...settings.identity,
    projectId: "zundra-test",
    projectNumber: "100000000000",
    webAuthDomain: "auth.zundra.test",
  },
  releases: { ...settings.releases, host: "releases.zundra.test" },
  web: {
    ...settings.web,
    appHost: "app.zundra.test",
    homePage: "https://zundra.test/",
    downloadPage: "https://zundra.test/download",
    calendarHost: "api.zundra.test",
  },
});

function freeze<Value extends object>(value: Value): Value {
  for (const part of Object.values(value)) {
    if (typeof part === "object" && part !== null) freeze(part as object);
  }
  return Object.freeze(value);
}
