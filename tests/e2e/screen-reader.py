# A simple screen reader. It switches accessibility on and prints what a real screen reader would say:
# announcements, and the name, description and surrounding panel of each element that gets the focus.
import gi

gi.require_version("Atspi", "2.0")
from gi.repository import Atspi, Gio, GLib

status = "org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Set"
wish = GLib.Variant("(ssv)", ("org.a11y.Status", "IsEnabled", GLib.Variant("b", True)))
Gio.bus_get_sync(Gio.BusType.SESSION).call_sync(*status, wish, None, Gio.DBusCallFlags.NONE, -1)


def texts(parent):
    for child in (parent.get_child_at_index(i) for i in range(parent.get_child_count())):
        yield child.get_name()
        yield from texts(child)


# Returns what a screen reader says for an element. For a table cell, screen readers read the text inside the
# cell instead of its name. The browser reports the rows of a tree as table cells, too.
def name(source):
    inner = texts(source) if source.get_role() == Atspi.Role.TABLE_CELL else []
    return " ".join(filter(None, inner)) or source.get_name()


# Finds the named panel around an element. Screen readers first read all text of that panel, and then the
# focused element.
def panel(place):
    while place and not (place.get_role() == Atspi.Role.PANEL and place.get_name()):
        place = place.get_parent()
    return place


def tell(event):
    if event.detail1:
        if around := panel(event.source):
            print("panel:", around.get_name())
        print(name(event.source), event.source.get_description(), sep="\n", flush=True)
        table = event.source
        while table and not table.get_table_iface():
            table = table.get_parent()
        if table:  # like a slow screen reader, asks for rows that no longer exist
            table.get_table_iface().get_row_extent_at(999, 999)


def say(event):
    print("say:", event.any_data, flush=True)


news = Atspi.EventListener.new(say)
news.register("object:announcement")
listener = Atspi.EventListener.new(tell)
for event in "object:state-changed:focused", "document:load-complete":
    listener.register(event)
print("listens", flush=True)
Atspi.event_main()
