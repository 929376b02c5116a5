export interface LogLine {
  id: number;
  at: number; // milliseconds since 1970; 0 = unknown
  level: string;
  text: string;
}

// "[2026-03-14 15:09:26.535][INFO] what happened — who did it"; the time is UTC.
export function readLogLine(line: string, id: number): LogLine {
  const [, time = '', level = '', text = line] = /^\[([^\]]*)\]\[([A-Z]+)\] ?(.*)$/s.exec(line) ?? [];
  return { id, at: Date.parse(`${time.replace(' ', 'T')}Z`) || 0, level, text };
}
