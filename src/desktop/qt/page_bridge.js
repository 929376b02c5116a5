// The page's way to the program, window.kq. Runs in our own pages before anything else; `label` names the window.
const listeners = new Set();
const waiting = new Map();
const visit = `${performance.timeOrigin}:`;  // answers meant for an earlier page of this window find nobody here
let calls = 0;

const bridge = new Promise(connected => new QWebChannel(qt.webChannelTransport, channel => {
    const program = channel.objects.program;
    program.answered.connect((id, ok, text) => {
        const call = waiting.get(id);
        waiting.delete(id);
        if (!call) return;
        if (ok) call.resolve(JSON.parse(text));
        else call.reject(new Error(text));
    });
    program.happened.connect(text => {
        const record = JSON.parse(text);
        for (const listener of [...listeners]) {
            try {
                listener(record);
            } catch (error) {
                reportError(error);
            }
        }
    });
    connected(program);
}));

const call = (method, name, value) => new Promise((resolve, reject) => {
    const text = JSON.stringify(value ?? null);
    const id = visit + ++calls;
    waiting.set(id, { resolve, reject });
    bridge.then(program => program[method](id, String(name), text));
});

Object.defineProperty(window, 'kq', {
    value: Object.freeze({
        label,
        ipc: (channel, payload) => call('request', channel, payload),
        shell: (command, args) => call('command', command, args),
        // Every event record {channel, args}, from those on that came before the first listener.
        on(listener) {
            if (!listeners.size) bridge.then(program => program.listen());
            listeners.add(listener);
            return () => void listeners.delete(listener);
        },
    }),
});
