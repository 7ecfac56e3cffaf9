/** Where a site shows who is signed in: controls that every page has, never what a page is about. */
export interface AccountSelectors {
  current?: string[];
  email?: string[];
  name?: string[];
  username?: string[];
}

/** What a page tells of whoever is signed in. */
export interface AccountPageReport {
  platformId: string;
  current: string[];
  email: string[];
  name: string[];
  username: string[];
  /** It shows a form to sign in, or a way to sign out. */
  login: boolean;
  logout: boolean;
}
