/**
 * Secrets that are mere words, such as "harbour". Nothing but the place where they stand tells what they are, and the same
 * places hold names, types and examples in code and manuals.
 */

const passwords = "password|passwd|passphrase|passwort|kennwort|passcode|(?<![a-z])pwd";
const secrets = `${passwords}|secret|token|credential|key`;

const examples = [
  // Types and values of code, and what manuals put there.
  "str(?:ing)?|text|number|int(?:eger)?|bool(?:ean)?|bytes|any|unknown|object|true|false|yes|no|none|null|nil|undefined",
  "required|optional|default|auto|empty|missing|invalid|inherit|hidden|redacted|x{3,}|change_?me|todo|example|sample",
  "params?|args?|options?|config|settings|env|form|data|body|self|this|file|prompt|ask|see",
  "mot|contraseña|senha|wachtwoord|hasło|lösenord|bcrypt|scrypt|argon2\\w*|md5|sha\\d+|plain",
  "(?:in)?(?:correct|valid)|wrong|weak|strong|forgot(?:ten)?|reset|(?:un)?changed|expired|not",
  String.raw`\w{0,40}(?:str|type|field|schema|payload|props|input|value|hash|token|secret|password)`,
  String.raw`(?:(?:the|a|an|my|your|some|new|old|user|db|root|admin|current|hashed|plain|raw)[_-]?)*(?:${secrets})s?\d?`,
].join("|");
/** Begins neither code, nor a place where something is to be filled in, nor an example. */
const isWord = String.raw`(?![$<{(%[*.…]|(?:${examples})(?![\w@#%^&+-])|[\w$]+(?:[([]|\.[A-Za-z_$]))`;

const wordPatterns = [
  // "password=harbour", in a line of settings or in the address of a database. Arguments of a call are code.
  String.raw`((?<![\w$.-])(?:[A-Za-z]{1,20}[_-]){0,3}(?:${passwords})=["']?)${isWord}[^\s"'\x60<>,;()&\\]{4,64}(?=["']?(?:[\s;&]|$))`,
  String.raw`(--(?:[a-z]{1,20}-){0,3}(?:${passwords})=["']?)${isWord}[^\s"'\x60<>]{4,64}`,
  // Many programs take a port with the same letter.
  String.raw`(\b(?:mysql|mariadb)[a-z-]{0,10}\s(?:[^\n]{0,200}\s)?-p)(?!\d{1,5}(?:[\s:]|$)|ort\b|rotocol\b|assword\b)(?:'[^'\n]{1,64}'|"[^"$\n]{1,64}"|${isWord}[^\s"'\x60<>]{3,64})`,
  String.raw`(\bsshpass\s-p\s?["']?)${isWord}[^\s"'\x60<>]{3,64}`,
  String.raw`(\b(?:Proxy-)?Authorization["']?\s?[:=]\s?["']?(?:[A-Za-z][\w-]{1,20}\s)?)(?!(?:Basic|Bearer|Digest|Token|Api-?Key|header|required|optional)\b)${isWord}(?=[^\s"'\x60]{0,64}[\d=])[^\s"'\x60<>,;]{8,}`,
  String.raw`(\bX-(?:[A-Za-z]{1,20}-){0,3}(?:Key|Token|Secret)["']?:\s?["']?)${isWord}[^\s"'\x60<>,;]{6,}`,
].map((pattern) => new RegExp(pattern, "gi"));

/** The words of a wallet, perhaps with numbers. None of them is one that sentences need. */
const phraseWord = String.raw`(?:\d{1,2}[.):]?\s{0,2})?(?!(?:the|and|for|your|with|are|not|was|has|from|have|but|our|which|should|their)\b)[a-z]{3,8}`;
const phrase = new RegExp(
  String.raw`(\b(?:mnemonic|(?:seed|recovery|backup|secret|wallet)[ _-]?(?:phrase|words?|seed)|助记词|助記詞)[^\n:=：]{0,40}[:=：]\s{0,4}["'\x60]?)${phraseWord}(?:[\s,]{1,4}${phraseWord}){11,23}(?![\w])`,
  "gi",
);

/** Lists of settings: "password: harbour" as a whole line, or the lines under "password: |". */
const line = new RegExp(
  String.raw`^([ \t]*(?:- )?[\w.-]{0,40}(?:${passwords}):[ \t]+["']?)${isWord}(?![|>&!])[^\s"'#,;]{4,200}(?=["']?[ \t]*(?:#[^\n]*)?\r?$)`,
  "gim",
);
const manyLines = new RegExp(
  String.raw`^(([ \t]*)["']?[\w.-]{0,40}(?:${secrets})["']?:[ \t]*[|>][+-]?[ \t]*\r?\n)(?:\2[ \t]+[^\n]*(?:\n|$))+`,
  "gim",
);
/** All that stands in "secrets:" is one. */
const block =
  /^([ \t]*)(?:secrets|stringData|credentials|passwords):[ \t]*\r?\n(?:\1[ \t]+[^\n]*(?:\n|$))+/gim;
const blockLine = new RegExp(
  String.raw`^([ \t]+(?!(?:file|name|description|environment|external|type|path|key):)[\w.-]+:[ \t]+["']?)${isWord}(?![|>&!])[^\s"'#][^\n"'#]{2,200}`,
  "gim",
);

export const hiddenCredential = "[redacted]";

export const withoutPlainSecrets = (text: string): string =>
  [...wordPatterns, phrase, line]
    .reduce((shown, pattern) => shown.replace(pattern, `$1${hiddenCredential}`), text)
    .replace(manyLines, `$1$2  ${hiddenCredential}\n`)
    .replace(block, (lines) => lines.replace(blockLine, `$1${hiddenCredential}`));
