import { SECRET_PATTERN } from "../secrets.ts";
import { hiddenCredential, withoutPlainSecrets } from "./plain-secrets.ts";

/** How keys and tokens of well-known services begin, beside those that are looked for in all files. */
const keyBeginnings = [
  "AGE-SECRET-KEY-1|APA91b|ASIA|ATATT3|ATCTT3|EAACEdEose0cBA|GOCSPX-|NRAK-|PMAK-|SG\\.|sl\\.|ya29\\.|1//0",
  "bkua_|csk-|dapi|dckr_[a-z]{3}_|do[opr]_v1_|dp\\.[a-z]{2,5}\\.|figd_|fm[12]_|gl[a-z]{2,5}-|gl(?:sa|c)_",
  "gsk_|hf_|hv[sbr]\\.|key-|lin_api_|lsv2_[a-z]{2}_|npm_|ntn_|nvapi-|pcsk_|pplx-|pul-|pypi-|r8_|re_",
  "[rs]k_(?:live|test)_|sbp_|secret_|sentry?s_|sntry[su]_|shp[a-z]{2}_|SK|sq0[a-z]{3}-|tskey-[a-z]+-|tvly-",
  "vc[a-z]_|whsec_|xai-|xapp-|[A-Za-z0-9]{14}\\.atlasv1\\.|\\d{8,10}:AA|pat[A-Za-z0-9]{14}\\.",
].join("|");

/** Names of many words, such as "key-value-store-2", begin like keys. */
const mixed = String.raw`(?=[\w-]{0,60}?(?=[A-Za-z]{0,11}\d)[A-Za-z\d]{12})`;

/** The known forms, each to its end: they are recognised by how they begin. */
const knownForms = new RegExp(
  [
    // Without its end, as far as lines look like those of a key.
    String.raw`-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-{0,5}(?:(?:[^-]|-(?!----)){0,20000}-----END [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----|(?:(?:\s|\\[nr])*[\w+/=]{16,})*)`,
    String.raw`(?<=Private-Lines: \d{1,3})(?:\s+[\w+/=]{16,})+`,
    String.raw`(?:${SECRET_PATTERN.source})[\w-]*(?:\.[\w-]+)*`,
    String.raw`(?<![\w-])(?:${keyBeginnings})${mixed}[\w-]{16,}(?:[.:][\w-]+)*`,
    String.raw`(?<![\w-])[MNO][\w-]{23,27}\.[\w-]{6}\.[\w-]{27,}`,
    String.raw`(?<=://hooks\.slack\.com/services/|://discord(?:app)?\.com/api/webhooks/)[\w/-]{16,}`,
  ].join("|"),
  "g",
);

const passwords =
  "password|passwd|passphrase|passwort|kennwort|passcode|(?<![a-z])(?:pwd|pass)|mot de passe|contraseña|senha|wachtwoord|hasło|lösenord|пароль|şifre|كلمة المرور|סיסמה|密码|密碼|パスワード|비밀번호";
const keys =
  "secret|token|credential|(?:api|access|account|auth|encryption|master|private|secret|service|signing)[ _-]?key";
const quote = String.raw`\\{0,3}["'\x60]`;
const is = String.raw`(?:${quote})?(?:\s{0,3}(?:[:=：]|=>)\s{0,3}|>|\s(?:is|ist|est|es)\s)`;
/** Code that fetches a secret is none, nor is the name of a place where it stands. */
const noCode = String.raw`(?![$<{(%]|(?:process|os|import|env|config|settings)[.[]|[\w.$]{1,80}\(|[A-Za-z_.$]{1,80}\[[\w:.-]{1,20}\])`;

/** What words around it call a secret: the words, which stay, and the secret. */
const namedValues = [
  // With digits: "token: string" is none. Only within quotes a password may have blanks.
  [
    `(?:${passwords})${is}${quote}`,
    String.raw`${noCode}(?=[^"'\x60\n]{0,64}[\d@#%^&])[^"'\x60\n\\]{4,200}(?=${quote})`,
  ],
  [
    `(?:${passwords})${is}(?:${quote})?`,
    String.raw`${noCode}(?=[^\s"'\x60<]{0,64}\d)[^\s"'\x60<,;\\]{6,}`,
  ],
  [
    `(?:${keys})${is}(?:${quote})?`,
    String.raw`${noCode}(?=[^\s"'\x60<]{0,64}\d)(?=[^\s"'\x60<]{0,64}[a-z])[^\s"'\x60<,;\\]{8,}`,
  ],
  [
    String.raw`--(?:[a-z]{1,20}-){0,3}(?:password|secret|token|key)[ =]["']?`,
    String.raw`${noCode}(?=[^\s"']{0,64}\d)[^\s"']{8,}`,
  ],
  [String.raw`\blogin\s\S{1,100}\s{1,9}password\s`, String.raw`\S+`],
  [
    String.raw`\bcurl\s(?:[^\n]{0,200}\s)?(?:-u|--user)[ =]["']?[\w.@-]{1,100}:`,
    String.raw`[^\s"']{4,}`,
  ],
  [String.raw`\bBearer\s{1,3}`, String.raw`[\w.~+/=-]{16,}`],
  [
    String.raw`\bAuthorization["']?\s?[:=]\s?["']?(?:Basic|Digest|Token|ApiKey)\s`,
    String.raw`[^\s"']{8,}`,
  ],
  [String.raw`\bCookie:\s?(?=[\w.-]{1,100}=)`, String.raw`[^\n"']{8,}`],
  [
    String.raw`[?&;][\w-]{0,40}(?:key|sig|signature|token|secret|password|auth)=`,
    String.raw`[^\s&"'<>#)]{12,}`,
  ],
  [String.raw`:\/\/[^\s/:@]{0,100}:`, String.raw`[^\s/?#]{1,200}(?=@)`],
].map(([words, secret]) => new RegExp(`(${words})${secret}`, "gi"));

/** In files of settings a secret may be a mere word. */
const setting =
  /\b([A-Z\d_]{0,60}(?:PASS|PASSWORD|SECRET|TOKEN|KEY)=["']?)(?![$<{(%])[^\s"'<\\]{5,}[^\s"'<\\,;]/g;

/** Nobody sees them between two letters. */
const unseen = /(?<=[\w+/=.-])\p{Default_Ignorable_Code_Point}+(?=[\w+/=.-])/gu;

/** Covers passwords, keys and tokens. */
export function withoutCredentials(text: string): string {
  const seen = text.replace(unseen, "");
  const shown = [...namedValues, setting].reduce(
    (shown, named) => shown.replace(named, `$1${hiddenCredential}`),
    seen.replace(knownForms, hiddenCredential),
  );
  const plain = withoutPlainSecrets(shown);
  return plain === seen ? text : plain;
}

/** Whether a text may hold a password, key or token. */
export const hasCredentials = (text: string): boolean => withoutCredentials(text) !== text;
