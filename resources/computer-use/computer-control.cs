// Reads and uses windows of other applications on Windows. Each run obeys one command and answers with one JSON
// object. The program compiles this text when it is first needed, so it keeps to C# 5 and the .NET Framework 4.
// Where there is no compiler, PowerShell gets it in a variable: without its indents it must stay below 32,000
// characters, and no text in it may go over several lines.
//
//   status | prompt-accessibility | prompt-screen
//   windows [--include-minimized]
//   icons                            reads {paths, size}
//   focus WINDOW
//   snapshot WINDOW [--screenshot]
//   act WINDOW                       reads {actions, includeScreenshot}
//   let-go                           after one that was killed

using System;
using System.Collections.Generic;
using System.Diagnostics;
using System.Drawing;
using System.Drawing.Drawing2D;
using System.Drawing.Imaging;
using System.Globalization;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Web.Script.Serialization;
using System.Windows.Automation;

using Record = System.Collections.Generic.Dictionary<string, object>;

public static class ZundraComputerControlWin32
{
    const int MostWindows = 64;
    const int MostElements = 160;
    const int Deepest = 9;
    /// <summary>Pixels that the pointer may have moved by itself.</summary>
    const int Takeover = 28;

    sealed class WinEntry
    {
        public IntPtr Handle;
        public long WindowId;
        public uint Pid;
        public string AppName, BundleId, BundlePath, Title;
        public RECT Rect;
        public bool Focused, Minimized;
    }

    sealed class WalkState
    {
        public bool HasPassword;
        public readonly List<string> Lines = new List<string>();
        public readonly Dictionary<string, AutomationElement> Elements =
            new Dictionary<string, AutomationElement>();
        public readonly Dictionary<string, System.Windows.Rect> Places =
            new Dictionary<string, System.Windows.Rect>();
    }

    /// <summary>Nothing more is done, for the user has to act.</summary>
    sealed class HandoverException : Exception
    {
        public readonly string Reason;
        public HandoverException(string reason, string message) : base(message) { Reason = reason; }
    }

    static readonly Dictionary<int, string> Roles = new Dictionary<int, string>
    {
        { ControlType.Button.Id, "button" }, { ControlType.SplitButton.Id, "button" },
        { ControlType.Hyperlink.Id, "link" }, { ControlType.Edit.Id, "textfield" },
        { ControlType.Document.Id, "textarea" }, { ControlType.CheckBox.Id, "checkbox" },
        { ControlType.RadioButton.Id, "radiobutton" }, { ControlType.ComboBox.Id, "combobox" },
        { ControlType.MenuItem.Id, "menuitem" }, { ControlType.TabItem.Id, "tab" },
        { ControlType.Slider.Id, "slider" }, { ControlType.Spinner.Id, "incrementor" },
        { ControlType.ListItem.Id, "row" }, { ControlType.TreeItem.Id, "row" },
        { ControlType.DataItem.Id, "cell" }, { ControlType.Text.Id, "statictext" },
    };

    static readonly Dictionary<string, byte> Keys = new Dictionary<string, byte>
    {
        { "return", 0x0D }, { "enter", 0x0D }, { "tab", 0x09 }, { "space", 0x20 },
        { "delete", 0x08 }, { "backspace", 0x08 }, { "forwarddelete", 0x2E },
        { "escape", 0x1B }, { "esc", 0x1B },
        { "left", 0x25 }, { "arrowleft", 0x25 }, { "up", 0x26 }, { "arrowup", 0x26 },
        { "right", 0x27 }, { "arrowright", 0x27 }, { "down", 0x28 }, { "arrowdown", 0x28 },
        { "home", 0x24 }, { "end", 0x23 }, { "pageup", 0x21 }, { "pagedown", 0x22 },
    };

    static readonly Dictionary<string, byte> Modifiers = new Dictionary<string, byte>
    {
        { "command", 0x5B }, { "control", 0x11 }, { "option", 0x12 }, { "shift", 0x10 },
    };

    static readonly JavaScriptSerializer Json =
        new JavaScriptSerializer { MaxJsonLength = 64 * 1024 * 1024 };

    static POINT pointer;

    public static int Main(string[] args)
    {
        SeeRealPixels();
        // Short pauses would take four times as long.
        Works(() => timeBeginPeriod(1));
        if (args.Length == 0) Answer(new Record { { "error", "missing_command" } }, 1);
        switch (args[0])
        {
            case "status":
            case "prompt-accessibility":
            case "prompt-screen":
                Answer(new Record { { "accessibility", true }, { "screenRecording", true } }, 0);
                break;
            case "windows":
                bool withMinimized = args.Length > 1 && args[1] == "--include-minimized";
                var windows = new List<Record>();
                foreach (WinEntry entry in ListWindows(withMinimized)) windows.Add(Describe(entry));
                Answer(new Record { { "windows", windows } }, 0);
                break;
            case "icons":
                Answer(new Record { { "icons", ReadIcons(ReadInput()) } }, 0);
                break;
            case "focus":
                Answer(new Record { { "focused", Focus(IdIn(args)) } }, 0);
                break;
            case "snapshot":
                Answer(Snapshot(IdIn(args), args.Length > 2 && args[2] == "--screenshot"), 0);
                break;
            case "act":
                Answer(Act(IdIn(args), ReadInput()), 0);
                break;
            case "let-go":
                if (GetAsyncKeyState(1) < 0) Send(Mouse(0x0004, 0));
                if (GetAsyncKeyState(2) < 0) Send(Mouse(0x0010, 0));
                Answer(new Record(), 0);
                break;
            default:
                Answer(new Record { { "error", "unknown_command" } }, 1);
                break;
        }
        return 0;
    }

    /// <summary>Nothing runs after it.</summary>
    static void Answer(Record answer, int status)
    {
        byte[] text = new UTF8Encoding(false).GetBytes(Json.Serialize(answer) + "\n");
        Stream output = Console.OpenStandardOutput();
        output.Write(text, 0, text.Length);
        output.Flush();
        Environment.Exit(status);
    }

    static Record ReadInput()
    {
        using (var reader = new StreamReader(Console.OpenStandardInput(), Encoding.UTF8))
        {
            string text = reader.ReadToEnd();
            if (text.Trim().Length == 0) return new Record();
            return Json.DeserializeObject(text) as Record ?? new Record();
        }
    }

    static long IdIn(string[] args)
    {
        long id = 0;
        if (args.Length > 1)
            long.TryParse(args[1], NumberStyles.Integer, CultureInfo.InvariantCulture, out id);
        return id;
    }

    static object Field(Record record, string name)
    {
        object value;
        return record.TryGetValue(name, out value) ? value : null;
    }

    static double Number(Record record, string name, double otherwise)
    {
        object value = Field(record, name);
        bool isNumber = value is int || value is long || value is decimal || value is double;
        return isNumber ? Convert.ToDouble(value, CultureInfo.InvariantCulture) : otherwise;
    }

    static string Words(Record record, string name) { return Field(record, name) as string ?? ""; }

    static double Clamp(double value, double least, double most)
    {
        return Math.Max(least, Math.Min(most, value));
    }

    // Windows

    static List<WinEntry> ListWindows(bool withMinimized)
    {
        var found = new List<WinEntry>();
        HashSet<uint> own = OwnProcesses();
        IntPtr front = GetForegroundWindow();
        EnumWindows(delegate(IntPtr window, IntPtr nothing)
        {
            WinEntry entry = ReadWindow(window, withMinimized, own);
            if (entry != null)
            {
                entry.Focused = window == front;
                found.Add(entry);
            }
            return found.Count < MostWindows;
        }, IntPtr.Zero);
        return found;
    }

    static WinEntry ReadWindow(IntPtr window, bool withMinimized, HashSet<uint> own)
    {
        int cloaked;
        if (!IsWindowVisible(window)) return null;
        if (DwmGetWindowAttribute(window, 14, out cloaked, 4) == 0 && cloaked != 0) return null;
        bool isMinimized = IsIconic(window);
        if (isMinimized && !withMinimized) return null;
        int length = GetWindowTextLength(window);
        if (length == 0) return null;
        uint frame;
        GetWindowThreadProcessId(window, out frame);
        RECT place;
        if (own.Contains(frame) || !GetWindowRect(window, out place)) return null;
        if (!isMinimized && (place.Right - place.Left < 60 || place.Bottom - place.Top < 40))
            return null;
        string title = TitleOf(window, length);
        if (title.Trim().Length == 0) return null;

        uint pid = frame;
        string path = PathOf(pid);
        if (Path.GetFileName(path).ToLowerInvariant() == "applicationframehost.exe")
        {
            pid = InnerProcess(window, frame);
            path = PathOf(pid);
        }
        return new WinEntry
        {
            Handle = window, WindowId = window.ToInt64(), Pid = pid,
            AppName = NameOf(pid, path), BundleId = Path.GetFileName(path).ToLowerInvariant(),
            BundlePath = path, Title = title, Rect = place, Minimized = isMinimized,
        };
    }

    static string TitleOf(IntPtr window, int length)
    {
        var title = new StringBuilder(length + 1);
        GetWindowText(window, title, title.Capacity);
        return title.ToString();
    }

    /// <summary>The helper, its program, and the browser that shows the program's windows.</summary>
    static HashSet<uint> OwnProcesses()
    {
        uint host;
        uint.TryParse(Environment.GetEnvironmentVariable("ZUNDRA_HOST_PID"), out host);
        var own = new HashSet<uint> { (uint)Process.GetCurrentProcess().Id };
        if (host == 0) return own;
        own.Add(host);
        IntPtr all = CreateToolhelp32Snapshot(2, 0);
        var entry = new PROCESSENTRY32 { Size = (uint)Marshal.SizeOf(typeof(PROCESSENTRY32)) };
        for (bool isThere = Process32First(all, ref entry); isThere; isThere = Process32Next(all, ref entry))
            if (entry.ParentId == host) own.Add(entry.Id);
        CloseHandle(all);
        return own;
    }

    /// <summary>The application that the system's frame holds.</summary>
    static uint InnerProcess(IntPtr window, uint frame)
    {
        uint inner = frame;
        EnumChildWindows(window, delegate(IntPtr child, IntPtr nothing)
        {
            GetWindowThreadProcessId(child, out inner);
            return inner == frame;
        }, IntPtr.Zero);
        return inner;
    }

    static string PathOf(uint pid)
    {
        IntPtr process = OpenProcess(0x1000, false, pid);
        if (process == IntPtr.Zero) return "";
        var path = new StringBuilder(1024);
        int length = path.Capacity;
        bool isKnown = QueryFullProcessImageName(process, 0, path, ref length);
        CloseHandle(process);
        return isKnown ? path.ToString() : "";
    }

    static string NameOf(uint pid, string path)
    {
        string name = Path.GetFileNameWithoutExtension(path);
        if (name.Length > 0) return name;
        try { return Process.GetProcessById((int)pid).ProcessName; }
        catch (Exception) { return "Application"; }
    }

    static Record Bounds(RECT place)
    {
        return new Record
        {
            { "x", place.Left }, { "y", place.Top },
            { "width", Math.Max(1, place.Right - place.Left) },
            { "height", Math.Max(1, place.Bottom - place.Top) },
        };
    }

    static Record Describe(WinEntry entry)
    {
        return new Record
        {
            { "windowId", entry.WindowId }, { "pid", entry.Pid }, { "appName", entry.AppName },
            { "bundleId", entry.BundleId }, { "bundlePath", entry.BundlePath },
            { "title", entry.Title }, { "bounds", Bounds(entry.Rect) },
            { "focused", entry.Focused }, { "minimized", entry.Minimized },
        };
    }

    static WinEntry Find(long id)
    {
        foreach (WinEntry entry in ListWindows(false))
            if (id == 0 || entry.WindowId == id) return entry;
        return null;
    }

    static bool Focus(long id)
    {
        var window = new IntPtr(id);
        if (!IsWindow(window)) return false;
        if (IsIconic(window)) ShowWindow(window, 9);
        BringForward(window);
        return true;
    }

    /// <summary>The system lets only the thread that has the keyboard pass it on, so this one joins it.</summary>
    static void BringForward(IntPtr window)
    {
        uint nobody;
        uint front = GetWindowThreadProcessId(GetForegroundWindow(), out nobody);
        uint own = GetCurrentThreadId();
        bool isJoined = front != own && AttachThreadInput(own, front, true);
        SetForegroundWindow(window);
        BringWindowToTop(window);
        if (isJoined) AttachThreadInput(own, front, false);
    }

    static RECT LiveRect(WinEntry entry)
    {
        RECT place;
        return GetWindowRect(entry.Handle, out place) ? place : entry.Rect;
    }

    // What stands in a window

    static WalkState Walk(WinEntry entry)
    {
        var state = new WalkState();
        try { Visit(AutomationElement.FromHandle(entry.Handle), 0, state, LiveRect(entry)); }
        catch (Exception) { /* What was read until then counts. */ }
        return state;
    }

    static T Read<T>(Func<T> read, T otherwise)
    {
        try { return read(); }
        catch (Exception) { return otherwise; }
    }

    static void Visit(AutomationElement element, int depth, WalkState state, RECT window)
    {
        if (depth > Deepest || state.Lines.Count >= MostElements || state.HasPassword) return;
        bool isHidden = Read(() => element.Current.IsOffscreen, false);
        var place = Read(() => element.Current.BoundingRectangle, System.Windows.Rect.Empty);
        if (IsPassword(element) && !isHidden && (place.IsEmpty || (place.Width > 2 && place.Height > 2)))
        {
            state.HasPassword = true;
            return;
        }
        if (!isHidden && !place.IsEmpty && place.Width >= 4 && place.Height >= 4)
            AddLine(element, place, state, window);

        AutomationElement child = Read(() => TreeWalker.ControlViewWalker.GetFirstChild(element), null);
        while (child != null && state.Lines.Count < MostElements && !state.HasPassword)
        {
            AutomationElement current = child;
            Visit(current, depth + 1, state, window);
            child = Read(() => TreeWalker.ControlViewWalker.GetNextSibling(current), null);
        }
    }

    static bool IsPassword(AutomationElement element)
    {
        return Read(() => element.Current.IsPassword, false);
    }

    static void AddLine(AutomationElement element, System.Windows.Rect place, WalkState state, RECT window)
    {
        ControlType type = Read(() => element.Current.ControlType, null);
        string role;
        if (type == null || !Roles.TryGetValue(type.Id, out role)) return;
        string name = Read(() => element.Current.Name, "") ?? "";
        if (name.Trim().Length == 0)
        {
            var value = Pattern(element, ValuePattern.Pattern) as ValuePattern;
            if (value != null) name = Read(() => value.Current.Value, "") ?? "";
        }
        name = name.Replace('\n', ' ').Replace('\r', ' ').Trim();
        if (role == "statictext" && (name.Length == 0 || name.Length > 140)) return;

        string reference = "@e" + (state.Lines.Count + 1);
        state.Elements[reference] = element;
        state.Places[reference] = place;
        if (name.Length > 100) name = name.Substring(0, 97) + "...";
        string words = name.Length > 0 ? " \"" + name + "\"" : "";
        int x = Share(place.X + place.Width / 2, window.Left, window.Right);
        int y = Share(place.Y + place.Height / 2, window.Top, window.Bottom);
        state.Lines.Add(reference + " [" + role + "]" + words + " (" + x + "," + y + ")");
    }

    /// <summary>Where a point lies between two edges, in thousandths.</summary>
    static int Share(double point, int from, int to)
    {
        return (int)Clamp(Math.Round((point - from) / Math.Max(1, to - from) * 1000), 0, 1000);
    }

    static object Pattern(AutomationElement element, AutomationPattern pattern)
    {
        object found;
        return Read(() => element.TryGetCurrentPattern(pattern, out found) ? found : null, null);
    }

    static Record Snapshot(long id, bool withPicture)
    {
        WinEntry entry = Find(id);
        if (entry == null)
            return new Record
            {
                { "status", "blocked" },
                { "message", "Target application window is not open or visible." },
            };
        WalkState state = Walk(entry);
        var answer = new Record
        {
            { "windowId", entry.WindowId }, { "appName", entry.AppName },
            { "bundleId", entry.BundleId }, { "title", entry.Title },
        };
        if (state.HasPassword)
        {
            answer["status"] = "handover_required";
            answer["reason"] = "password_field";
            answer["message"] = "Paused because a secure password field is visible in this window.";
            return answer;
        }
        answer["status"] = "ready";
        answer["bounds"] = Bounds(entry.Rect);
        answer["snapshot"] = string.Join("\n", state.Lines);
        if (withPicture) AddPicture(answer, entry.Handle, entry.Rect);
        return answer;
    }

    static void AddPicture(Record answer, IntPtr window, RECT place)
    {
        int width = place.Right - place.Left, height = place.Bottom - place.Top;
        if (IsIconic(window) || width <= 1 || height <= 1) return;
        try
        {
            using (var picture = new Bitmap(width, height, PixelFormat.Format32bppArgb))
            {
                using (Graphics canvas = Graphics.FromImage(picture))
                {
                    IntPtr target = canvas.GetHdc();
                    bool isDrawn = PrintWindow(window, target, 2) || PrintWindow(window, target, 0);
                    canvas.ReleaseHdc(target);
                    if (!isDrawn) return;
                }
                answer["screenshot"] = new Record
                {
                    { "mimeType", "image/png" }, { "data", Png(picture) },
                    { "width", width }, { "height", height },
                };
            }
        }
        catch (Exception) { /* The words are there all the same. */ }
    }

    static string Png(Image picture)
    {
        using (var bytes = new MemoryStream())
        {
            picture.Save(bytes, ImageFormat.Png);
            return Convert.ToBase64String(bytes.ToArray());
        }
    }

    static Record ReadIcons(Record input)
    {
        var icons = new Record();
        int size = (int)Clamp(Number(input, "size", 64), 16, 128);
        int seen = 0;
        foreach (object given in Field(input, "paths") as object[] ?? new object[0])
        {
            var path = given as string ?? "";
            if (++seen > 512) break;
            if (path.Trim().Length == 0 || icons.ContainsKey(path) || !File.Exists(path)) continue;
            try
            {
                using (Icon icon = Icon.ExtractAssociatedIcon(path))
                using (Bitmap drawn = icon.ToBitmap())
                using (var square = new Bitmap(size, size, PixelFormat.Format32bppArgb))
                {
                    using (Graphics canvas = Graphics.FromImage(square))
                    {
                        canvas.InterpolationMode = InterpolationMode.HighQualityBicubic;
                        canvas.DrawImage(drawn, 0, 0, size, size);
                    }
                    icons[path] = "data:image/png;base64," + Png(square);
                }
            }
            catch (Exception) { /* It has none. */ }
        }
        return icons;
    }

    // What is done in a window

    static Record Act(long id, Record input)
    {
        WinEntry entry = Find(id);
        if (entry == null)
            return new Record
            {
                { "status", "blocked" },
                { "message", "Target application window is no longer visible." },
            };
        var answer = new Record
        {
            { "windowId", entry.WindowId }, { "appName", entry.AppName }, { "title", entry.Title },
        };
        int done = 0;
        try
        {
            WalkState state = Walk(entry);
            if (state.HasPassword)
                throw new HandoverException("password_field",
                    "Paused because a secure password field is active in this window.");
            GetCursorPos(out pointer);
            foreach (object given in Field(input, "actions") as object[] ?? new object[0])
            {
                var action = given as Record;
                if (action == null) continue;
                if (done > 0) CheckPointer();
                Do(action, entry, state);
                done++;
            }
            RECT place = LiveRect(entry);
            state = Walk(entry);
            if (state.HasPassword)
                throw new HandoverException("password_field",
                    "A password field appeared; handing control to you.");
            answer["status"] = "ready";
            answer["title"] = TitleOf(entry.Handle, GetWindowTextLength(entry.Handle));
            answer["bounds"] = Bounds(place);
            answer["snapshot"] = string.Join("\n", state.Lines);
            if (true.Equals(Field(input, "includeScreenshot"))) AddPicture(answer, entry.Handle, place);
        }
        catch (HandoverException handover)
        {
            answer["status"] = "handover_required";
            answer["reason"] = handover.Reason;
            answer["message"] = handover.Message;
        }
        answer["completedActions"] = done;
        return answer;
    }

    static void CheckPointer()
    {
        POINT now;
        if (!GetCursorPos(out now)) return;
        if (Math.Abs(now.X - pointer.X) > Takeover || Math.Abs(now.Y - pointer.Y) > Takeover)
            throw new HandoverException("user_takeover",
                "Paused because you moved the mouse to take control.");
    }

    static void Do(Record action, WinEntry entry, WalkState state)
    {
        string kind = Words(action, "action"), reference = Words(action, "ref");
        AutomationElement element;
        state.Elements.TryGetValue(reference, out element);
        if (kind == "wait")
        {
            Thread.Sleep((int)Clamp(Number(action, "milliseconds", 250), 0, 5000));
            return;
        }
        if (kind == "type") TypeText(action, entry, element, state);
        else if (kind == "press") PressKey(action, entry);
        else if (kind == "click" && element != null && Invoke(element)) Thread.Sleep(60);
        else UsePointer(kind, action, entry, element == null ? null : reference, state);
        GetCursorPos(out pointer);
    }

    /// <summary>Does what a click would, without the pointer. False where the element knows no such thing.</summary>
    static bool Invoke(AutomationElement element)
    {
        var invoke = Pattern(element, InvokePattern.Pattern) as InvokePattern;
        if (invoke != null && Works(invoke.Invoke)) return true;
        var toggle = Pattern(element, TogglePattern.Pattern) as TogglePattern;
        if (toggle != null && Works(toggle.Toggle)) return true;
        var item = Pattern(element, SelectionItemPattern.Pattern) as SelectionItemPattern;
        return item != null && Works(item.Select);
    }

    static bool Works(Action work)
    {
        try { work(); return true; }
        catch (Exception) { return false; }
    }

    static void TypeText(Record action, WinEntry entry, AutomationElement element, WalkState state)
    {
        string text = Words(action, "text");
        bool submits = true.Equals(Field(action, "submit"));
        if (element != null)
        {
            RefusePassword(element);
            Works(element.SetFocus);
            var value = Pattern(element, ValuePattern.Pattern) as ValuePattern;
            if (value != null && Works(() => value.SetValue(text)))
            {
                if (submits)
                {
                    TakeKeyboard(entry, 25);
                    Tap(0x0D);
                }
                Thread.Sleep(50);
                return;
            }
        }
        TakeKeyboard(entry, 40);
        if (element != null)
        {
            Click(Centre(state.Places[Words(action, "ref")]), entry, 1, false);
            Thread.Sleep(25);
        }
        RefusePassword(Read(() => AutomationElement.FocusedElement, null));
        foreach (char unit in text)
        {
            RequireFront(entry);
            // As a letter many applications would drop it.
            if (unit == '\n') Tap(0x0D);
            else if (unit != '\r') Send(Letter(unit, 0), Letter(unit, 2));
            Thread.Sleep(4);
        }
        if (submits) Tap(0x0D);
        Thread.Sleep(50);
    }

    static void RefusePassword(AutomationElement element)
    {
        if (element != null && IsPassword(element))
            throw new HandoverException("password_field", "Refused to type into a password field.");
    }

    static void PressKey(Record action, WinEntry entry)
    {
        TakeKeyboard(entry, 30);
        bool takesShift;
        byte key = KeyNamed(Words(action, "key").Trim().ToLowerInvariant(), out takesShift);
        if (key != 0)
        {
            var held = new List<byte>();
            foreach (object name in Field(action, "modifiers") as object[] ?? new object[0])
            {
                byte modifier;
                if (Modifiers.TryGetValue(name as string ?? "", out modifier)) held.Add(modifier);
            }
            if (takesShift && !held.Contains(0x10)) held.Add(0x10);
            var inputs = new List<INPUT>();
            foreach (byte modifier in held) inputs.Add(Key(modifier, 0));
            inputs.Add(Key(key, 0));
            inputs.Add(Key(key, 2));
            held.Reverse();
            foreach (byte modifier in held) inputs.Add(Key(modifier, 2));
            Send(inputs.ToArray());
        }
        Thread.Sleep(50);
    }

    static byte KeyNamed(string name, out bool takesShift)
    {
        byte key;
        takesShift = false;
        if (Keys.TryGetValue(name, out key)) return key;
        if (name.Length == 1)
        {
            short found = VkKeyScan(name[0]);
            if (found == -1) return 0;
            takesShift = (found & 0x100) != 0;
            return (byte)(found & 0xFF);
        }
        for (byte number = 1; number <= 12; number++)
            if (name == "f" + number) return (byte)(0x6F + number);
        return 0;
    }

    /// <summary>Keys go to whatever is in front, which must be nothing else.</summary>
    static void TakeKeyboard(WinEntry entry, int pause)
    {
        if (!IsOf(entry, GetForegroundWindow())) BringForward(entry.Handle);
        Thread.Sleep(pause);
        RequireFront(entry);
    }

    static void RequireFront(WinEntry entry)
    {
        if (!IsOf(entry, GetForegroundWindow()))
            throw new HandoverException("user_takeover",
                "Paused because " + entry.AppName + " is not in front.");
    }

    static bool IsOf(WinEntry entry, IntPtr window)
    {
        uint pid;
        GetWindowThreadProcessId(window, out pid);
        return window == entry.Handle || pid == entry.Pid;
    }

    static void UsePointer(string kind, Record action, WinEntry entry, string reference, WalkState state)
    {
        if (!IsOf(entry, GetForegroundWindow()))
        {
            BringForward(entry.Handle);
            Thread.Sleep(45);
        }
        RECT place = LiveRect(entry);
        POINT point = reference != null ? Centre(state.Places[reference])
            : action.ContainsKey("x") && action.ContainsKey("y") ? PointIn(place, action, "x", "y")
            : Scale(place, 500, 500);
        if (kind == "click") Click(point, entry, 1, false);
        else if (kind == "double_click") Click(point, entry, 2, false);
        else if (kind == "right_click") Click(point, entry, 1, true);
        else if (kind == "move") MoveTo(point, entry);
        else if (kind == "drag")
        {
            POINT from = PointIn(place, action, "fromX", "fromY"), to = PointIn(place, action, "toX", "toY");
            RequireUncovered(to, entry);
            MoveTo(from, entry);
            Thread.Sleep(20);
            Send(Mouse(0x0002, 0));
            Thread.Sleep(30);
            SetCursorPos((from.X + to.X) / 2, (from.Y + to.Y) / 2);
            Thread.Sleep(25);
            SetCursorPos(to.X, to.Y);
            Thread.Sleep(30);
            Send(Mouse(0x0004, 0));
        }
        else if (kind == "scroll")
        {
            MoveTo(point, entry);
            double right = Number(action, "deltaX", 0), down = Number(action, "deltaY", 0);
            if (Math.Abs(down) > 0.01) Send(Mouse(0x0800, (int)Math.Round(-down * 3)));
            if (Math.Abs(right) > 0.01) Send(Mouse(0x1000, (int)Math.Round(right * 3)));
        }
        Thread.Sleep(55);
    }

    static POINT Centre(System.Windows.Rect place)
    {
        return new POINT
        {
            X = (int)Math.Round(place.X + place.Width / 2),
            Y = (int)Math.Round(place.Y + place.Height / 2),
        };
    }

    static POINT PointIn(RECT place, Record action, string x, string y)
    {
        return Scale(place, Number(action, x, 500), Number(action, y, 500));
    }

    /// <summary>From thousandths of a window to pixels, never on its edge.</summary>
    static POINT Scale(RECT place, double x, double y)
    {
        return new POINT { X = ScaleSide(place.Left, place.Right, x), Y = ScaleSide(place.Top, place.Bottom, y) };
    }

    static int ScaleSide(int from, int to, double share)
    {
        int length = Math.Max(1, to - from);
        double point = Math.Round(from + Clamp(share, 0, 1000) / 1000 * length);
        return (int)Clamp(point, from + 1, from + Math.Max(1, length - 1));
    }

    static void MoveTo(POINT point, WinEntry entry)
    {
        RequireUncovered(point, entry);
        SetCursorPos(point.X, point.Y);
    }

    /// <summary>Parts of a window, such as a page in it, may belong to another process than the whole.</summary>
    static void RequireUncovered(POINT point, WinEntry entry)
    {
        if (!IsOf(entry, GetAncestor(WindowFromPoint(point), 2)))
            throw new HandoverException("user_takeover",
                "Paused because another window covers this place in " + entry.AppName + ".");
    }

    static void Click(POINT point, WinEntry entry, int times, bool isRight)
    {
        MoveTo(point, entry);
        Thread.Sleep(12);
        for (int time = 0; time < times; time++)
        {
            if (time > 0) Thread.Sleep(24);
            Send(Mouse(isRight ? 0x0008u : 0x0002u, 0));
            Thread.Sleep(18);
            Send(Mouse(isRight ? 0x0010u : 0x0004u, 0));
        }
    }

    static void Tap(byte key) { Send(Key(key, 0), Key(key, 2)); }

    static INPUT Mouse(uint flags, int amount)
    {
        var input = new INPUT { Type = 0 };
        input.Data.Mouse = new MOUSEINPUT { Flags = flags, Amount = amount };
        return input;
    }

    /// <summary>The keys between the letters and the number pad must say that they aren't the pad's.</summary>
    static INPUT Key(byte key, uint flags)
    {
        bool isBetween = (key >= 0x21 && key <= 0x28) || key == 0x2E || key == 0x5B;
        var input = new INPUT { Type = 1 };
        input.Data.Key = new KEYINPUT { Key = key, Flags = flags | (isBetween ? 1u : 0u) };
        return input;
    }

    static INPUT Letter(char unit, uint flags)
    {
        var input = new INPUT { Type = 1 };
        input.Data.Key = new KEYINPUT { Scan = unit, Flags = flags | 4 };
        return input;
    }

    static void Send(params INPUT[] inputs)
    {
        SendInput((uint)inputs.Length, inputs, Marshal.SizeOf(typeof(INPUT)));
    }

    /// <summary>Otherwise the system would give other measures for windows on enlarged displays.</summary>
    static void SeeRealPixels()
    {
        if (!Works(() => SetProcessDpiAwarenessContext(new IntPtr(-4)))) Works(() => SetProcessDPIAware());
    }

    // The system

    delegate bool Visitor(IntPtr window, IntPtr nothing);

    [StructLayout(LayoutKind.Sequential)]
    struct POINT { public int X, Y; }

    [StructLayout(LayoutKind.Sequential)]
    struct RECT { public int Left, Top, Right, Bottom; }

    [StructLayout(LayoutKind.Sequential)]
    struct MOUSEINPUT { public int X, Y, Amount; public uint Flags, Time; public IntPtr Extra; }

    [StructLayout(LayoutKind.Sequential)]
    struct KEYINPUT { public ushort Key, Scan; public uint Flags, Time; public IntPtr Extra; }

    [StructLayout(LayoutKind.Explicit)]
    struct INPUTDATA
    {
        [FieldOffset(0)] public MOUSEINPUT Mouse;
        [FieldOffset(0)] public KEYINPUT Key;
    }

    [StructLayout(LayoutKind.Sequential)]
    struct INPUT { public uint Type; public INPUTDATA Data; }

    [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
    struct PROCESSENTRY32
    {
        public uint Size, Usage, Id;
        public IntPtr Heap;
        public uint Module, Threads, ParentId;
        public int Priority;
        public uint Flags;
        [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 260)] public string File;
    }

    [DllImport("user32.dll")] static extern bool EnumWindows(Visitor visit, IntPtr nothing);
    [DllImport("user32.dll")] static extern bool EnumChildWindows(IntPtr window, Visitor visit, IntPtr nothing);
    [DllImport("user32.dll")] static extern bool IsWindow(IntPtr window);
    [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
    [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowTextLength(IntPtr window);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int length);
    [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
    [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out RECT place);
    [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
    [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
    [DllImport("user32.dll")] static extern bool BringWindowToTop(IntPtr window);
    [DllImport("user32.dll")] static extern bool ShowWindow(IntPtr window, int how);
    [DllImport("user32.dll")] static extern bool AttachThreadInput(uint thread, uint to, bool isJoined);
    [DllImport("user32.dll")] static extern IntPtr WindowFromPoint(POINT point);
    [DllImport("user32.dll")] static extern IntPtr GetAncestor(IntPtr window, uint which);
    [DllImport("user32.dll")] static extern bool PrintWindow(IntPtr window, IntPtr target, uint flags);
    [DllImport("user32.dll")] static extern short GetAsyncKeyState(int key);
    [DllImport("user32.dll")] static extern bool GetCursorPos(out POINT point);
    [DllImport("user32.dll")] static extern bool SetCursorPos(int x, int y);
    [DllImport("user32.dll")] static extern uint SendInput(uint count, INPUT[] inputs, int size);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern short VkKeyScan(char letter);
    [DllImport("user32.dll")] static extern bool SetProcessDPIAware();
    [DllImport("user32.dll")] static extern bool SetProcessDpiAwarenessContext(IntPtr context);
    [DllImport("dwmapi.dll")] static extern int DwmGetWindowAttribute(IntPtr window, int attribute, out int value, int size);
    [DllImport("winmm.dll")] static extern uint timeBeginPeriod(uint milliseconds);
    [DllImport("kernel32.dll")] static extern uint GetCurrentThreadId();
    [DllImport("kernel32.dll")] static extern IntPtr OpenProcess(uint access, bool inherits, uint pid);
    [DllImport("kernel32.dll")] static extern bool CloseHandle(IntPtr handle);
    [DllImport("kernel32.dll", CharSet = CharSet.Unicode)] static extern bool QueryFullProcessImageName(IntPtr process, uint flags, StringBuilder path, ref int length);
    [DllImport("kernel32.dll")] static extern IntPtr CreateToolhelp32Snapshot(uint what, uint pid);
    [DllImport("kernel32.dll", CharSet = CharSet.Unicode, EntryPoint = "Process32FirstW")] static extern bool Process32First(IntPtr all, ref PROCESSENTRY32 entry);
    [DllImport("kernel32.dll", CharSet = CharSet.Unicode, EntryPoint = "Process32NextW")] static extern bool Process32Next(IntPtr all, ref PROCESSENTRY32 entry);
}
