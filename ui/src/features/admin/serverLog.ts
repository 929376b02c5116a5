export interface LogLine {
  id: string;
  at: number; // milliseconds since 1970; 0 = unknown
  level: string;
  text: string;
}

// Parses a line like "[2026-03-14 15:09:26.535][INFO] what happened — who did it". The time is UTC.
function readLogLine(line: string, id: string): LogLine {
  const [, time = '', level = '', text = line] = /^\[([^\]]*)\]\[([A-Z]+)\] ?(.*)$/s.exec(line) ?? [];
  return { id, at: Date.parse(`${time.replace(' ', 'T')}Z`) || 0, level, text };
}

// Parses log lines and gives them ids. The ids do not change when more lines are loaded.
export function readLogLines(lines: string[]): LogLine[] {
  const alike = new Map<string, number>();
  return lines.map((line) => {
    const before = alike.get(line) ?? 0;
    alike.set(line, before + 1);
    return readLogLine(line, `${before} ${line}`);
  });
}
