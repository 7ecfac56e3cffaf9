/** What the sign-in page says, in English. */
const pageTexts = {
  title: "Sign in to Zundra",
  subtitle: "The best Gemini agent for real work.",
  continueGoogle: "Continue with Google",
  continueApple: "Continue with Apple",
  soon: "Soon",
  signedInHeading: "You’re signed in",
  returningDetail: "Returning to Zundra…",
  closeTabNote: "You can close this tab.",
  openApp: "Open Zundra",
  finishingHeading: "Finishing sign-in",
  redirectingGoogle: "Redirecting to Google…",
  sessionExpiredHeading: "Sign-in session expired",
  sessionExpiredDetail: "Return to Zundra and click Continue with Google again.",
  startErrorHeading: "Couldn’t start sign-in",
  returnTryAgain: "Return to Zundra and try again.",
  preparingStatus: "Preparing secure sign-in…",
  unavailableStatus: "This sign-in page is no longer available. Return to Zundra and try again.",
  openingGoogleStatus: "Opening Google sign-in…",
  openingSecureStatus: "Opening secure sign-in…",
  finishingStatus: "Finishing sign-in…",
  popupClosedStatus: "The sign-in window was closed. Try again.",
  popupBlockedStatus: "Allow the sign-in popup, then try again.",
  incompleteReturnStatus: "Sign-in could not be completed. Return to Zundra and try again.",
  cancelledStatus: "Sign-in was cancelled. Try again when ready.",
  failedStatus: "Sign-in could not be completed. Try again.",
};

/** What the page of this computer's own accounts says besides. */
const localAccountTexts = {
  localAccount:
    "This is a local account on this computer. It needs no password, and no other service knows it.",
  accountName: "Your name",
  accountNameHint: "The same name opens the same account.",
  accountOwns:
    "Chats, projects, and keys on this computer are the same for every account. Drafts and notifications are each account’s own.",
  continueLocal: "Continue",
  cancelLocal: "Cancel",
};

export const texts = { ...pageTexts, ...localAccountTexts };

export type TextKey = keyof typeof texts;
