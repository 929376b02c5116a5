export interface LogFileInfo {
  name: string;
  size: number;
  modified: number; // Unix milliseconds
  current: boolean; // this run of the program writes it
}

export interface ReportAnswer {
  ok: boolean;
  error?: string;
  message?: string | null;
  logsAreOpen?: boolean; // in the system's window for folders, to be sent by hand
}

declare module '../../backend/channels' {
  interface Requests {
    'app:list-client-logs': [null, { dir: string; files: LogFileInfo[] }];
    'app:read-client-log': [{ name: string; maxLines?: number }, { text: string; truncated: boolean }];
    'app:open-logs-folder': [null, null];
    'app:can-send-reports': [null, boolean];
    'app:preview-problem-report-logs': [null, { files: { name: string; content: string }[] }];
    'app:send-problem-report': [{ description: string; email: string; attachLogs: boolean }, ReportAnswer];
    'app:send-feature-request': [
      { title: string; description: string; email: string; name: string },
      ReportAnswer,
    ];
  }
}
