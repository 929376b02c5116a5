// Makes `window.kq`, by which a page talks to the program. Runs in our own pages before anything else.
// `hasGraphicsCard` tells whether the page may use animations, `hasReader` whether a screen reader is told of
// the page, `popouts` is the address that window.open takes.
const listeners = new Set();
const waiting = new Map();
// Part of each call's id, so that answers for an earlier page of this window are ignored.
const visit = `${performance.timeOrigin}:`;
let calls = 0;
let label; // of the window; missing while the page is only preloaded
let tellName;
let close = null; // what the page does when the user closes its window
const named = new Promise(known => (tellName = known));

// Asks for the next events only after the work that the last ones have caused, above all drawing. (A timer
// would sleep in a hidden page.)
const eventsTaken = new MessageChannel();
eventsTaken.port2.onmessage = () => bridge.then(program => program.took_events());

async function settle(program, id, ok, text, file) {
    const call = waiting.get(id);
    waiting.delete(id);
    if (!call) return;
    const answer = JSON.parse(text);
    if (!ok) {
        const {text, ...more} = answer;
        return call.reject(Object.assign(new Error(text), more));
    }
    if (file) answer[file] = await receiveFile(program, id);
    call.resolve(answer);
}

function tellListeners(text) {
    for (const record of JSON.parse(text)) {
        for (const listener of [...listeners]) {
            try {
                listener(record);
            } catch (error) {
                reportError(error);
            }
        }
    }
    eventsTaken.port1.postMessage(null);
}

const bridge = new Promise(connected => {
    new QWebChannel(qt.webChannelTransport, ({objects: {program}}) => {
        program.answered.connect((...answer) => settle(program, ...answer));
        program.happened.connect(tellListeners);
        program.named.connect((name, route) => {
            label = name;
            tellName(route);
        });
        program.closes.connect(() => {
            close?.();
            program.closes_itself(); // not reached if `close` has failed
        });
        program.begin();
        connected(program);
    });
});

// A member that is a Uint8Array travels as a file: beside the text, in pieces.
async function receiveFile(program, id) {
    const pieces = [];
    for (let text; (text = atob(await program.next_piece(id)));) {
        const piece = new Uint8Array(text.length);
        for (let i = 0; i < piece.length; ++i) piece[i] = text.charCodeAt(i);
        pieces.push(piece);
    }
    return new Uint8Array(await new Blob(pieces).arrayBuffer());
}

async function sendFile(program, id, bytes) {
    const size = 3 << 20;
    for (let at = 0; at < bytes.length; at += size) {
        const reader = new FileReader();
        reader.readAsDataURL(new Blob([bytes.subarray(at, at + size)]));
        await new Promise(read => (reader.onload = read));
        await program.send_piece(id, reader.result.split(',')[1]);
    }
}

const call = (method, name, value) => new Promise((resolve, reject) => {
    // Only objects have members that may be files. A string would have one for each letter.
    const members = typeof value === 'object' ? Object.entries(value ?? {}) : [];
    const [file = '', bytes] = members.find(([, member]) => member instanceof Uint8Array) ?? [];
    const text = JSON.stringify(file ? {...value, [file]: null} : value ?? null);
    const id = visit + ++calls;
    waiting.set(id, {resolve, reject});
    bridge.then(async program => {
        if (file) await sendFile(program, id, bytes);
        program[method](id, String(name), text, file);
    });
});

Object.defineProperty(window, 'kq', {
    value: Object.freeze({
        get label() { return label; },
        named,
        hasGraphicsCard,
        popouts,
        readOut: hasReader ? text => void bridge.then(program => program.read_out(text)) : undefined,
        lastAccent: () => bridge.then(program => program.last_accent()),
        drawn: () => void bridge.then(program => program.has_drawn()),
        closeBy(next) {
            if (!next !== !close) bridge.then(program => program.hold_window(!!next));
            close = next;
        },
        ipc: (channel, payload) => call('request', channel, payload),
        shell: (command, args) => call('command', command, args),
        // Tells a listener every event record {channel, args}. The first listener also gets those that came
        // before it.
        on(listener) {
            if (!listeners.size) bridge.then(program => program.listen());
            listeners.add(listener);
            return () => void listeners.delete(listener);
        },
    }),
});
