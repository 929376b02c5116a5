export interface LogFileInfo {
  name: string;
  size: number;
  modified: number; // Unix milliseconds
  current: boolean; // the running program writes to this file
}

export interface ReportAnswer {
  ok: boolean;
  error?: string;
  message?: string | null;
  logsAreOpen?: boolean; // the system's file manager shows the logs, so that the user can send them by hand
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
