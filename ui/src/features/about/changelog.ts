export type ChangeKind = 'new' | 'fix' | 'change' | 'important';

export interface Release {
  version: string;
  changes: { kind: ChangeKind; text: string }[];
}

const kinds: Record<string, ChangeKind> = { '+': 'new', '-': 'fix', '*': 'change', '!': 'important' };

// A line like "4.3.4:" begins a release. A line with a mark ("+", "-", "*" or "!") begins a change, and a
// line without a mark continues it.
export function parseChangelog(text: string): Release[] {
  const releases: Release[] = [];
  for (const line of text.replace(/^\uFEFF/, '').split(/\r?\n/)) {
    const trimmed = line.trim();
    const changes = releases.at(-1)?.changes;
    const kind = /^[-+*!] /.test(trimmed) ? kinds[trimmed[0]!] : undefined;
    if (/^\d[\w.-]*:$/.test(trimmed)) releases.push({ version: trimmed.slice(0, -1), changes: [] });
    else if (kind) changes?.push({ kind, text: trimmed.slice(2) });
    else if (trimmed && changes?.length) changes.at(-1)!.text += ` ${trimmed}`;
  }
  return releases;
}
