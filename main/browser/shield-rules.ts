/**
 * Sign-in and consent pages of Google and YouTube. They check for robots, and carry logins from one to the
 * other: nothing is held back there.
 */
export const GOOGLE_AUTH_HOSTS: ReadonlySet<string> = new Set([
  "accounts.google.com",
  "accounts.youtube.com",
  "consent.google.com",
  "consent.youtube.com",
]);

/** What videos on YouTube need: player, media, captions, rights, accounts, and checks for blockers. */
export const YOUTUBE_SAFE_CORE_DOMAINS = [
  "youtube.com",
  "youtu.be",
  "youtube-nocookie.com",
  "googlevideo.com",
  "ytimg.com",
  "ggpht.com",
  "googleusercontent.com",
  "googleapis.com",
  "gstatic.com",
  "google.com",
  "widevine.com",
  "gvt1.com",
] as const;

/** What holds from the first page on, and where the lists can't be fetched. */
export const BASELINE_FILTER_RULES = `||doubleclick.net^
||googlesyndication.com^
||googleadservices.com^
||2mdn.net^
||adnxs.com^
||criteo.com^
||criteo.net^
||rubiconproject.com^
||pubmatic.com^
||openx.net^
||taboola.com^
||outbrain.com^
||revcontent.com^
||mgid.com^
||amazon-adsystem.com^
||adsafeprotected.com^
||casalemedia.com^
||adform.net^
||smartadserver.com^
||bidswitch.net^
||advertising.com^
||adsrvr.org^
||quantserve.com^
||scorecardresearch.com^
||hotjar.com^
||mouseflow.com^
||fullstory.com^
||clarity.ms^
||analytics.tiktok.com^
||bat.bing.com^
||static.ads-twitter.com^
||snap.licdn.com^
||connect.facebook.net/en_US/fbevents.js
||cdn.cookielaw.org^
||geolocation.onetrust.com^
||consent.cookiebot.com^
||consentcdn.cookiebot.com^
||fundingchoicesmessages.google.com^
||consent.trustarc.com^
||sdk.privacy-center.org^
||cmp.osano.com^
||cmp.quantcast.com^`;

const hidden = "{display:none!important}";

/** Places for advertising, and cookie banners that lie over a page without locking it. */
export const BASELINE_COSMETIC_CSS =
  [
    "ins.adsbygoogle",
    '[id^="div-gpt-ad"]',
    'iframe[src*="doubleclick.net"]',
    'iframe[src*="googlesyndication.com"]',
    "#onetrust-consent-sdk",
    "#onetrust-banner-sdk",
    ".onetrust-pc-dark-filter",
    "#CybotCookiebotDialog",
    "#CybotCookiebotDialogBodyUnderlay",
    ".cc-window",
    ".cc-banner",
    "#gdpr-cookie-message",
    "#cookie-law-info-bar",
    ".osano-cm-window",
    ".osano-cm-dialog",
    "#qc-cmp2-container",
    ".fc-consent-root",
    ".truste_box_overlay",
    ".truste_overlay",
  ].join(",") + hidden;

const youtubeSlots = [
  "#player-ads",
  "#masthead-ad",
  "ad-slot-renderer",
  "ytd-ad-slot-renderer",
  "ytd-companion-slot-renderer",
  "ytd-in-feed-ad-layout-renderer",
  "ytd-player-legacy-desktop-watch-ads-renderer",
  "ytd-promoted-sparkles-web-renderer",
  "ytd-promoted-video-renderer",
  "ytd-display-ad-renderer",
  "ytd-statement-banner-renderer",
  "ytd-banner-promo-renderer",
  "ytd-action-companion-ad-renderer",
  'ytd-engagement-panel-section-list-renderer[target-id="engagement-panel-ads"]',
  "ytd-rich-item-renderer:has(ytd-ad-slot-renderer)",
  "ytd-rich-item-renderer:has(ad-slot-renderer)",
  "ytm-companion-ad-renderer",
  "ytm-promoted-sparkles-web-renderer",
  ".ytp-ad-overlay-container",
  ".ytp-featured-product",
];

const youtubeAdvertShown = [
  "video",
  ".ytp-ad-player-overlay",
  ".ytp-ad-player-overlay-layout",
  ".ytp-ad-action-interstitial",
].map((part) => `#movie_player.ad-showing ${part}`);

/** The player's own parts are only made invisible while an advertisement is skipped: without them it stops. */
export const YOUTUBE_SAFE_AD_CSS = `${youtubeSlots.join(",")}${hidden}
${youtubeAdvertShown.join(",")}{opacity:0!important;pointer-events:none!important}`;
